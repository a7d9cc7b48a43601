/*
 * Measures the upkeep of the stores: clearing a history, opening it, and ingesting batches or one
 * very long comment. Whatever clears or ingests runs in a temporary folder, either empty or
 * holding copies of a history, so the kept history stays as it was. Opening is measured on the
 * given state path itself. Ingestion is timed only after the bindings are saved and a first pass
 * has run.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import SQLite from 'better-sqlite3';
import { clearStoredHistory, domainFile } from '../../app/lib/repositories/storage/index.js';
import { openForVerification } from '../../app/lib/repositories/storage/snapshot.js';
import { lasting } from '../../app/lib/repositories/storage/sqlite.js';
import { saveBindings, testBinding } from '../../test/support/store/bindings.js';
import { startIngestion } from '../../test/support/store/ingestion.js';
import { partition, receivedTask, sha256, writeCommit } from '../../test/support/store/journal.js';
import { device } from '../../test/support/store/records.js';
import { gateEntry } from './floors.js';
import { longestBlock, measure, timed, type Goal } from '../measure.js';

/** A folder for one measurement, empty or with a copy of a history's stores. */
export async function withFolder<Result>(
  history: string | null,
  run: (statePath: string) => Promise<Result>,
): Promise<Result> {
  // The name depends on the process alone, so two of these must not overlap in one process: the
  // second would delete the folder of the first.
  const folder = join('.bench', `run-${process.pid}`);
  rmSync(folder, { recursive: true, force: true });
  if (history) {
    for (const part of ['data', 'bridge.json.state.bindings.sqlite'])
      cpSync(join(dirname(history), part), join(folder, part), { recursive: true });
    // Otherwise the first write waits until the copies are on the disk.
    execFileSync('sync');
  }
  try {
    // Without the await, the folder would be removed while the measurement was still using it.
    return await run(join(folder, 'bridge.json.state'));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Clearing the whole history, beside the one statement that deletes the same. */
export async function measureClearing(history: string, blocks: number[]): Promise<Goal> {
  // Clearing uses a history up, so the floor and the real thing each get a fresh copy.
  const bare = await withFolder(history, (statePath) =>
    timed(() => {
      const db = new SQLite(domainFile(statePath, 'events'));
      // Foreign keys are enforced per connection. With them on, the floor also pays for checking
      // references.
      db.exec(`${lasting}; PRAGMA foreign_keys = ON`);
      db.exec('DELETE FROM event_commit_receipts; DELETE FROM events');
      db.close();
    }),
  );
  const own = await withFolder(history, async (statePath) => {
    let taken = 0;
    // longestBlock gives back the block, so the total time leaves through the outer variable.
    blocks.push(await longestBlock(async () => (taken = await timed(() => clearStoredHistory(statePath, device)))));
    return taken;
  });
  return { name: 'Clearing the history', own: [own], floor: [bare], ratio: 8 };
}

/** What the start waits for after a clean end. */
export async function measureOpening(statePath: string): Promise<Goal> {
  const times = await measure(
    11,
    () => openForVerification(statePath, {}),
    () => gateEntry(statePath),
  );
  return { name: 'Opening after a clean end', ...times, ratio: 5 };
}

/** Comments that hang together, each sharing a batch with the next, beside as many that don't. */
export async function measureBatches(): Promise<Goal> {
  const count = 200;
  const backlog = (batch: (comment: number, attempt: number) => string) =>
    withFolder(null, async (statePath) => {
      saveBindings(statePath, [testBinding(0)]);
      const ingest = startIngestion();
      const pass = () => ingest({ statePath, device, partition });
      await pass();
      for (let number = 0; number < 2 * count; number++) {
        // Each comment is committed twice: commits 4 and 5 are attempts 0 and 1 of comment 2.
        const [comment, attempt] = [Math.floor(number / 2), number % 2];
        writeCommit(statePath, number, receivedTask(`task-${comment}`, { batch_id: sha256(batch(comment, attempt)) }));
      }
      return timed(pass);
    });
  // Comment 0 is in batches 0 and 1, comment 1 in 1 and 2, so 200 comments form one chain over 201
  // batches. On the other side the names are "0 0", "0 1", "1 0" and so on: 400 batches, none
  // shared between comments.
  const times = await measure(
    1,
    () => backlog((comment, attempt) => String(comment + attempt)),
    () => backlog((comment, attempt) => `${comment} ${attempt}`),
  );
  return { name: 'Comments in shared batches', ...times, ratio: 2 };
}

/** The longest comment that a platform allows. */
export async function measureLongComment(blocks: number[]): Promise<void> {
  await withFolder(null, async (statePath) => {
    saveBindings(statePath, [testBinding(0)]);
    const ingest = startIngestion();
    const pass = () => ingest({ statePath, device, partition });
    await pass();
    // The sentence has 42 characters with its space, so the body comes to 1,008,000.
    const message = JSON.stringify({
      ...{ type: 'github_pr_event', event_type: 'issue_comment' },
      body: 'The third step depends on the second one. '.repeat(24_000),
    });
    writeCommit(statePath, 0, receivedTask('long', { payload: { message } }));
    blocks.push(await longestBlock(pass));
  });
}
