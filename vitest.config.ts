import { availableParallelism } from 'node:os';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

const setupFiles = ['test/support/open-handles.ts'];
const shared = {
  // On a busy machine everything takes its time, and who waits for long has failed all the same.
  testTimeout: 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 60_000 } },
  // Where nobody can start it again, a test that a busy moment has failed gets another one.
  retry: process.env.CI ? 1 : 0,
};

export default defineConfig({
  plugins: [vue()],
  test: {
    projects: [
      {
        extends: true,
        test: {
          ...shared,
          name: 'main',
          setupFiles,
          include: ['{app,bridge,service,bench,test,scripts}/**/*.test.ts'],
          exclude: ['test/whole/**'],
        },
      },
      {
        extends: true,
        test: { ...shared, name: 'window', setupFiles, include: ['window/**/*.test.ts'], environment: 'happy-dom' },
      },
      // Real windows and processes: a few at a time, each with minutes to spare.
      {
        extends: true,
        test: {
          ...shared,
          name: 'whole',
          include: ['test/whole/**/*.test.ts'],
          maxWorkers: Math.max(2, Math.floor(availableParallelism() / 2)),
          globalSetup: 'scripts/build.mjs',
          // After the others, which would take its time away.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
