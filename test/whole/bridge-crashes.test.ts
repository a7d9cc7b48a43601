import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { deliveringAccount } from '../support/bridge/delivering-account.js';
import { hurriedBridge } from '../support/bridge/hurried-bridge.js';
import { hex } from '../support/signals.js';
import { temporaryFolder } from '../support/temporary.js';

const atOnce = 8;

/** Delivers two comments, killed before one write. */
async function deliver(binary: string, dieAtWrite: number, countIn = ''): Promise<void> {
  const account = deliveringAccount();
  account.receive(account.bind(7), 1, 2);
  const first = account.launch({ DIE_AT_WRITE: String(dieAtWrite), COUNT_IN: countIn }, binary);
  let ended = false;
  void first.ended.then(() => (ended = true));
  const isDone = () => [1, 2].every((id) => account.history()[hex(id)]?.action === 'ack');
  const patience = { message: `killed before write ${dieAtWrite}` };
  await expect.poll(() => ended || isDone(), patience).toBe(true);
  const last = ended ? account.launch({}, binary) : first;
  await expect.poll(isDone, patience).toBe(true);
  await last.drain();
  expect(account.runs(), patience.message).toHaveLength(1);
}

// A small machine needs its time.
const options = { timeout: 300_000 };

test('killed before any single write, it delivers once and loses nothing', options, async () => {
  const binary = await hurriedBridge();
  const count = join(temporaryFolder(), 'writes');
  await deliver(binary, 0, count);
  const writes = Number(readFileSync(count, 'utf8'));
  expect(writes).toBeGreaterThan(50);
  const points = Array.from({ length: writes }, (_, index) => index + 1);
  const killSome = async () => {
    for (let point = points.shift(); point !== undefined; point = points.shift()) await deliver(binary, point);
  };
  await Promise.all(Array.from({ length: atOnce }, killSome));
});
