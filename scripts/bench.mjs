import { build } from './build.mjs';
import { withDesktop } from './desktop.mjs';
import { main, run, withoutCertificates } from './run.mjs';
import { root, setUp } from './setup.mjs';

await main(async () => {
  await setUp(['window', 'virtual', 'tests']);
  await build();
  const args = ['--import', 'tsx', 'bench/main.ts', ...process.argv.slice(2)];
  return withDesktop((env) => run(process.execPath, args, { cwd: root, env: withoutCertificates(env) }));
});
