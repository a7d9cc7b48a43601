import { run as runProgram } from '../scripts/run.mjs';

/** `npm run bench -- kills [200]`: ends processes at random moments of deliveries, as the test of the same name does. */
export async function run([kills = '200']: string[]): Promise<boolean> {
  const args = ['node_modules/vitest/vitest.mjs', 'run', '--project', 'whole', 'test/whole/deliveries.test.ts'];
  return (await runProgram(process.execPath, args, { env: { ...process.env, TAVIRN_KILLS: kills } })) === 0;
}
