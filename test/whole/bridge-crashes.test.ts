/*
 * Kills the Bridge before each of its writes in turn and checks that a restart finishes the
 * delivery with exactly one agent run. A scene hides what is delivered: `deliver` only launches,
 * asks whether it is done and counts runs. A first pass counts the writes, and the later passes
 * take one write each, with a freshly prepared scene.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { localService } from '../support/account.js';
import { deliveringAccount } from '../support/bridge/delivering-account.js';
import { hurriedBridge } from '../support/bridge/hurried-bridge.js';
import { reviewedAccount } from '../support/bridge/reviewed-account.js';
import { hex } from '../support/signals.js';
import { temporaryFolder } from '../support/temporary.js';

const atOnce = 8;

interface Scene {
  launch(
    environment: NodeJS.ProcessEnv,
  ): Pick<ReturnType<ReturnType<typeof deliveringAccount>['launch']>, 'ended' | 'drain'>;
  runs(): unknown[];
  isDone(): boolean | Promise<boolean>;
}

function comments(binary: string): Scene {
  const account = deliveringAccount();
  // Both comments belong to one conversation and arrive before the launch, so one run is expected
  // to carry them together.
  account.receive(account.bind(7), 1, 2);
  const isDone = () => [1, 2].every((id) => account.history()[hex(id)]?.action === 'ack');
  return { launch: (environment) => account.launch(environment, binary), runs: account.runs, isDone };
}

async function remark(binary: string): Promise<Scene> {
  const { launch, runs, progress, order, say } = await reviewedAccount(await localService());
  say('Larger');
  // This agent never says what came of it.
  const isDone = async () => (await progress()).Larger === 'blocked' && order() === '()';
  return { launch: (environment) => launch(binary, environment), runs, isDone };
}

/** Killed before one write, and started again. */
async function deliver({ launch, runs, isDone }: Scene, dieAtWrite: number, countIn = ''): Promise<void> {
  const first = launch({ DIE_AT_WRITE: String(dieAtWrite), COUNT_IN: countIn });
  let ended = false;
  void first.ended.then(() => (ended = true));
  // The Bridge's limits pass ten times as fast: on a busy machine it needs several tries.
  const patience = { timeout: 240_000, message: `killed before write ${dieAtWrite}` };
  await expect.poll(async () => ended || (await isDone()), patience).toBe(true);
  // The delivery may be done without the program having died; then it is the one to drain, and no
  // second is launched.
  const last = ended ? launch({}) : first;
  await expect.poll(isDone, patience).toBe(true);
  await last.drain();
  // A restart that forgot the earlier run would make two here, and a lost delivery none.
  expect(runs(), patience.message).toHaveLength(1);
}

const options = { timeout: 600_000 };

test.each([
  ['two comments', comments, 50],
  ['a remark on a website', remark, 25],
])('killed before any single write, it delivers %s once and loses nothing', options, async (_name, prepare, fewest) => {
  const binary = await hurriedBridge();
  const count = join(temporaryFolder(), 'writes');
  // Write 0 is not among the points, which start at 1, so this pass serves to count the writes
  // into the file.
  await deliver(await prepare(binary), 0, count);
  const writes = Number(readFileSync(count, 'utf8'));
  // A count this low would mean that the writes were not really counted, and the test would try
  // too little.
  expect(writes).toBeGreaterThan(fewest);
  const points = Array.from({ length: writes }, (_, index) => index + 1);
  const killSome = async () => {
    // With 60 writes the points are 1 to 60. Taking one and removing it happen in a single step,
    // so the eight workers never get the same point.
    for (let point = points.shift(); point !== undefined; point = points.shift())
      await deliver(await prepare(binary), point);
  };
  await Promise.all(Array.from({ length: atOnce }, killSome));
});
