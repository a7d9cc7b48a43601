import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'window',
  base: './',
  plugins: [vue()],
  build: { outDir: '../dist/window', emptyOutDir: true, target: 'es2022', modulePreload: { polyfill: false } },
});
