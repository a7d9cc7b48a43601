import vue from '@vitejs/plugin-vue';
import { defineConfig, type Plugin } from 'vite';

const contentPolicy = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "connect-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
].join('; ');

/** Only in the built page: in development it would block the live reload. */
const withContentPolicy: Plugin = {
  name: 'content-policy',
  apply: 'build',
  transformIndexHtml: () => [
    {
      tag: 'meta',
      attrs: { 'http-equiv': 'Content-Security-Policy', content: contentPolicy },
      injectTo: 'head-prepend',
    },
  ],
};

export default defineConfig({
  root: 'window',
  base: './',
  plugins: [vue(), withContentPolicy],
  define: { __VUE_OPTIONS_API__: 'false' },
  // Files on the same disk gain nothing by preloading, and WebKit warns of each in the terminal.
  build: { outDir: '../dist/window', emptyOutDir: true, target: 'es2022', modulePreload: false },
});
