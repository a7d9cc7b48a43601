import { spawnSync } from 'node:child_process';

/** `npm run bench -- kills [200]`: runs the test of deliveries with that many kills. */
export async function run([kills = '200']: string[]): Promise<boolean> {
  const args = ['node_modules/vitest/vitest.mjs', 'run', '--project', 'whole', 'test/whole/deliveries.test.ts'];
  const env = { ...process.env, TAVIRN_KILLS: kills };
  return spawnSync(process.execPath, args, { env, stdio: 'inherit' }).status === 0;
}
