// Everything that has to hold before a change is shared. `--without-tests` leaves out what `npm test` has just run.
import { build } from './build.mjs';
import { main, runQuietly } from './run.mjs';
import { root, setUp } from './setup.mjs';

const tool = (script, ...args) => runQuietly(process.execPath, [`node_modules/${script}`, ...args], { cwd: root });

const steps = {
  // Reads the plain TypeScript files too.
  types: () => tool('vue-tsc/bin/vue-tsc.js', '--project', '.'),
  lint: () => tool('eslint/bin/eslint.js', '.', '--max-warnings=0'),
  format: () => tool('prettier/bin/prettier.cjs', '--check', '--log-level=warn', '.'),
  build: () =>
    build().then(
      () => ({ code: 0, output: '' }),
      (error) => ({ code: 1, output: `${error.message}\n` }),
    ),
  tests: () => runQuietly(process.execPath, ['scripts/test.mjs', '--reporter=dot'], { cwd: root }),
};

await main(async () => {
  await setUp([]);
  const failed = [];
  const take = async (name) => {
    const started = Date.now();
    const { code, output } = await steps[name]();
    const seconds = Math.round((Date.now() - started) / 1000);
    console.log(`${code === 0 ? '✓' : '✗'} ${name.padEnd(8)}${seconds} s`);
    // The runner's own count is worth seeing when all is well, too.
    const count = output.split('\n').filter((line) => /^\W*(Test Files|Tests) /.test(line));
    if (code !== 0) failed.push(name);
    if (code !== 0) console.log(output);
    else if (count.length) console.log(count.join('\n'));
  };
  await Promise.all(['types', 'lint', 'format', 'build'].map(take));
  if (!process.argv.includes('--without-tests')) await take('tests');
  if (failed.length) console.log(`Still to mend: ${failed.join(', ')}.`);
  return failed.length ? 1 : 0;
});
