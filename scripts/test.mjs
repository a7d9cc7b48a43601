// `npm test` runs all tests, `npm test -- PATH` those under a path; other Vitest options work too.
import { build } from './build.mjs';
import { withDesktop } from './desktop.mjs';
import { main, run, runQuietly } from './run.mjs';
import { root, setUp } from './setup.mjs';

/** Tests of single parts, which keep every core busy, and of the whole application, which mostly waits. */
const halves = [['--project=main', '--project=window'], ['--project=whole']];

await main(async () => {
  await setUp(['agents', 'window', 'virtual', 'tests']);
  const given = process.argv.slice(2);
  return withDesktop((env) => {
    const test = (how, ...args) =>
      how(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...given, ...args], { cwd: root, env });
    return given.every((arg) => arg.startsWith('-')) ? sideBySide(test) : test(run);
  });
});

/** The second half prints once it has ended, so that the reader finds each in one piece. */
async function sideBySide(test) {
  await build();
  const [parts, whole] = await Promise.all([test(run, ...halves[0]), test(runQuietly, ...halves[1])]);
  console.log(whole.output);
  return parts || whole.code;
}
