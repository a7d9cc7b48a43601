/*
 * Checks that ingestion which carries what it learned from pass to pass ends with the same stored
 * content as a full pass. For each seed, 60 random changes are written one by one to two separate
 * state folders; in about a third of the steps both are ingested and compared. Everything random
 * comes from one seeded generator, so the order of the rolls decides the whole run.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { bindingName, saveBindings, testBinding } from '../../../../../test/support/store/bindings.js';
import { fullPass } from '../../../../../test/support/store/full-pass.js';
import { contentOf } from '../../../../../test/support/store/ingested.js';
import { startIngestion } from '../../../../../test/support/store/ingestion.js';
import {
  historyFile,
  partition,
  receivedTask,
  replyManifest,
  sha256,
  writeCommit,
  writeEvidence,
  writeJournal,
  writeNotice,
  writeQueue,
} from '../../../../../test/support/store/journal.js';
import { device } from '../../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';

/** A generator with a seed, so that a failure can be repeated. */
function dice(seed: number) {
  let state = seed;
  return (sides: number) => {
    // The product and the sum wrap to an unsigned 32-bit number, so the quotient below stays under
    // 1 and a roll lies between 0 and sides - 1. With seed 1 the first state is 1103527590, about
    // 0.257 of the range, and roll(12) gives 3.
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

type Change = (statePath: string) => void;

const batch = (number: number) => sha256(`batch ${number}`);
const statuses = ['verified', 'verified', 'pending', 'disabled'] as const;
const start = 1_990_000_000_000;

/** Something that may happen between two passes, to be done to both accounts alike. */
function randomChange(roll: (sides: number) => number, step: number): Change {
  // Values are drawn here and not in the closures below: those run once per account, and a roll
  // there would give the two accounts different data.
  const task = `task-${roll(12)}`;
  const some = roll(6);
  const binding = testBinding(roll(4));
  // At most 800 ms before the step's time, yet later than the step before: step 5 gives start +
  // 5000, 4600 or 4200.
  const at = start + step * 1000 - roll(3) * 400;
  const outcome = roll(3)
    ? undefined
    : { action: ['ack', 'fail', 'observing'][roll(3)], updated: 1_800_000_000 + step };
  // A roll of 0 spreads nothing, so about one record in four names no batch.
  const record = receivedTask(task, {
    binding,
    result: outcome,
    ...(roll(4) && { batch_id: batch(some) }),
    payload: { source_event_id: `source-${roll(8)}`, attempts: roll(2) },
  });
  const reasons = Object.fromEntries(
    [0, 1, 2].filter(() => roll(2)).map((number) => [batch(number), `busy ${roll(2)}`]),
  );
  const reminder = ['running', 'sent', 'failed'][roll(3)]!;
  const status = statuses[roll(4)]!;
  const manifest = replyManifest(batch(some), binding);
  // A roll of 0 keeps both keys, 1 keeps only key 1, and 2 leaves no operations.
  const operations = Object.fromEntries(
    [0, 1].slice(roll(3)).map((number) => {
      const status = roll(2) ? 'confirmed' : 'pending';
      return [`key ${number}`, { id: String(number).repeat(32), status, created_at: at, native_id: `${step}` }];
    }),
  );
  // One roll in five gives JSON that breaks off, for a receipt that can't be parsed.
  const receipt = roll(5) ? { version: 1, batch_id: batch(some), complete: roll(2) === 1, operations } : '{';
  const changes: Change[] = [
    (statePath) => writeCommit(statePath, step, record, { observed_at: at }),
    (statePath) => writeCommit(statePath, step, record, { observed_at: at }),
    (statePath) => writeJournal(historyFile(statePath, task), record, at),
    (statePath) => writeQueue(statePath, reasons),
    (statePath) => writeNotice(statePath, `source-${some}`, reminder),
    (statePath) => writeEvidence(statePath, 'manifests', batch(some), manifest),
    (statePath) => writeEvidence(statePath, 'receipts', batch(some), receipt),
    (statePath) => rmSync(`${statePath}.reply-receipts/${batch(some)}.json`, { force: true }),
    (statePath) => saveBindings(statePath, [{ ...binding, origin: { ...binding.origin, status } }]),
    (statePath) => saveBindings(statePath, step > 40 ? [bindingName(3)] : []),
  ];
  return changes[roll(changes.length)]!;
}

afterEach(() => void vi.useRealTimers());

test.each([1, 2, 3])(
  'following the changes comes to the same as looking at everything: %i',
  async (seed) => {
    const roll = dice(seed);
    const [quick, full] = [1, 2].map(() => join(temporaryFolder(), 'bridge.json.state')) as [string, string];
    let time = start;
    const now = () => time;
    let ingest = startIngestion(now);
    for (let step = 1; step <= 60; step++) {
      time = start + step * 1000;
      // Bindings note their own times.
      vi.setSystemTime(time);
      const change = randomChange(roll, step);
      for (const statePath of [quick, full]) change(statePath);
      // Two steps in three end here, so that several changes can pile up before a pass.
      if (roll(3)) continue;
      const senderActive = roll(2) === 1;
      // Now and then the process starts anew.
      if (!roll(3)) ingest = startIngestion(now);
      await ingest({ statePath: quick, device, partition, senderActive });
      await fullPass(full, senderActive, now);
      expect(contentOf(quick), `after step ${step}`).toEqual(contentOf(full));
    }
  },
  60_000,
);
