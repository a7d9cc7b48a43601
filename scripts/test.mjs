// `npm test` runs all tests, `npm test -- PATH` those under a path; other Vitest options work too.
import { withDesktop } from './desktop.mjs';
import { main, run } from './run.mjs';
import { root, setUp } from './setup.mjs';

await main(async () => {
  await setUp(['agents', 'window', 'virtual', 'tests']);
  const args = ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)];
  return withDesktop((env) => run(process.execPath, args, { cwd: root, env }));
});
