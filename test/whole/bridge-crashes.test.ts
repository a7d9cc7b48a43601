import { execFileSync } from 'node:child_process';
import { readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { deliveringAccount } from '../support/delivering-account.js';
import { executable } from '../support/executables.js';
import { hex } from '../support/signals.js';
import { temporaryFolder } from '../support/temporary.js';

async function dyingBridge(): Promise<string> {
  const folder = temporaryFolder();
  const root = join(import.meta.dirname, '../..');
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'));
  const require = "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);";
  await build({
    ...{ entryPoints: [join(root, 'test/support/dying-bridge.ts')], outfile: join(folder, 'bridge.mjs') },
    ...{ bundle: true, platform: 'node', format: 'esm', external: ['better-sqlite3'], banner: { js: require } },
  });
  return executable(join(folder, 'bridge'), `exec '${process.execPath}' '${folder}/bridge.mjs' "$@"`);
}

/** Delivers two comments, killed at one write. */
async function deliver(binary: string, dieAtWrite: number, countIn = ''): Promise<void> {
  let stage = 'begin';
  const slow = setTimeout(() => { console.log('HANG', dieAtWrite, stage, account.folder); try { execFileSync('cp', ['-r', account.folder, '/tmp/hang-' + dieAtWrite]); } catch {} }, 20000);
  const account = deliveringAccount();
  account.receive(account.bind(7), 1, 2);
  const first = account.launch({ DIE_AT_WRITE: String(dieAtWrite), COUNT_IN: countIn }, binary);
  const done = () => Object.values(account.history()).filter((result) => result?.action === 'ack').length === 2;
  let ended = false;
  void first.ended.then(() => (ended = true));
  await expect.poll(() => ended || done(), { timeout: 30_000 }).toBe(true);
  stage = 'second';
  const last = ended ? account.launch({}, binary) : first;
  const outcome = { [hex(1)]: { action: 'ack' }, [hex(2)]: { action: 'ack' } };
  await expect
    .poll(account.history, { timeout: 30_000, message: `killed at write ${dieAtWrite}` })
    .toMatchObject(outcome);
  stage = 'drain';
  await last.drain();
  clearTimeout(slow);
  expect(account.runs(), `killed at write ${dieAtWrite}`).toHaveLength(1);
}

test('killed before any single write, it delivers once and loses nothing', async () => {
  const binary = await dyingBridge();
  const count = join(temporaryFolder(), 'writes');
  await deliver(binary, 0, count);
  const writes = Number(readFileSync(count, 'utf8'));
  console.log({ writes });
  const points = Array.from({ length: writes }, (_, index) => index + 1);
  await Promise.all(
    Array.from({ length: 8 }, async () => {
      for (let point = points.shift(); point !== undefined; point = points.shift()) { const t = performance.now(); await deliver(binary, point); console.log(point, Math.round(performance.now() - t)); }
    }),
  );
});
