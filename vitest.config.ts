import { availableParallelism } from 'node:os';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';
import Sequencer from './test/support/sequencer.js';

const setupFiles = ['test/support/open-handles.ts'];
/** These replace modules, for which each needs a process of its own. */
const mocking = ['test/application/{quit,reception}.test.ts'];
const shared = {
  // On a busy machine everything takes its time, and who waits for long has failed all the same.
  testTimeout: 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 60_000 } },
  // Where nobody can start it again, a test that a busy moment has failed gets another one.
  retry: process.env.CI ? 1 : 0,
};

/** The files follow each other in a few processes that have loaded the code once: half the work. */
const quick = { ...shared, setupFiles, isolate: false };

export default defineConfig({
  plugins: [vue()],
  test: {
    maxWorkers: Math.ceil(availableParallelism() * 1.5),
    sequence: { sequencer: Sequencer },
    projects: [
      {
        extends: true,
        test: {
          ...quick,
          name: 'main',
          include: ['{app,bridge,service,bench,test,scripts}/**/*.test.ts'],
          exclude: ['test/{whole,real}/**', ...mocking],
        },
      },
      { extends: true, test: { ...shared, name: 'mocking', setupFiles, include: mocking } },
      {
        extends: true,
        test: { ...quick, name: 'window', include: ['window/**/*.test.ts'], environment: 'happy-dom' },
      },
      // Real windows and processes, which need the built application.
      {
        extends: true,
        test: {
          ...shared,
          name: 'whole',
          include: ['test/whole/**/*.test.ts'],
          globalSetup: 'scripts/build.mjs',
        },
      },
    ],
  },
});
