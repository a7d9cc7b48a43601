import { defineConfig } from 'vitest/config';

/** Real agents take minutes, and go on after a step that failed. */
export default defineConfig({
  test: {
    include: ['test/real/agents.test.ts'],
    testTimeout: 3_600_000,
    hookTimeout: 300_000,
    disableConsoleIntercept: true,
    cache: false,
  },
});
