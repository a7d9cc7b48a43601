import { existsSync } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { ReplyReceipt } from '../../app/lib/contracts/bridge.js';
import { Failure, systemCode } from '../../app/lib/contracts/failure.js';
import type { Now, Timers } from '../../app/lib/contracts/time.js';
import type { ReceivedTask } from '../../app/lib/domain/events/event-normalization.js';
import { sha256 } from '../../app/lib/domain/facts.js';
import { inLanes } from '../../app/lib/domain/pace.js';
import {
  feedFolder,
  historyFolder,
  historyName,
  manifestsFolder,
  noticesFolder,
  queueFile,
  receiptsFolder,
} from '../../app/lib/host/events/journal-files.js';
import { atomicJSON, syncFolder } from '../../app/lib/host/files.js';
import { statement } from '../../app/lib/repositories/storage/sqlite.js';
import { runFolder, type Assignment } from '../configuration.js';
import { createErrand, type Errand } from '../errand.js';
import { createNotice } from '../reminders/notice.js';
import { writeResults } from './results.js';
import type { Say } from './status-lines.js';

interface Dependencies {
  db: Database;
  assignment: Assignment;
  say: Say;
  timers: Timers;
  now: Now;
  /** Tells the inbox what became of signals. */
  settleSignals(outcomes: readonly { id: string; status: string }[]): void;
}

interface Entry {
  number: number;
  kind: 'record' | 'signal' | 'batches' | 'results' | 'closed-receipt' | 'run' | 'notice';
  subject: string;
  content: string;
}

const group = 200;
/** Node.js has four threads for files, and what a delivery writes mustn't wait behind all of these. */
const lanes = 3;

/**
 * Does what has to follow from each change, in order. Doing it twice has the effect of once, so that after a crash it
 * simply goes on with what is still listed.
 */
export function createOutbox({ db, assignment, say, timers, now, settleSignals }: Dependencies): Errand {
  const { statePath, partition } = assignment;
  const writeQueue = () => atomicJSON(queueFile(statePath, partition), openBatches(db));
  let renewed = false;

  async function empty(): Promise<void> {
    // What an earlier process wrote may be damaged since a power cut.
    if (!renewed) {
      await writeQueue();
      await writeResults(db, statePath);
      renewed = true;
    }
    const next = 'SELECT * FROM outbox ORDER BY number LIMIT ?';
    for (;;) {
      const entries = statement<[number], Entry>(db, next).all(group);
      if (entries.length === 0) return;
      await perform(entries);
      statement(db, 'DELETE FROM outbox WHERE number <= ?').run(entries.at(-1)!.number);
    }
  }

  async function perform(entries: readonly Entry[]): Promise<void> {
    const of = (kind: Entry['kind']) => entries.filter((entry) => entry.kind === kind);
    const records = of('record');
    await inLanes(lanes, records, feed);
    if (records.length) await syncFolder(feedFolder(statePath, partition));
    // Only a task's latest state counts there.
    await inLanes(lanes, new Map(records.map((entry) => [entry.subject, entry])).values(), history);
    if (records.length) await syncFolder(historyFolder(statePath, partition));
    for (const { subject } of of('closed-receipt')) await closeReceipt(subject);
    for (const { subject } of of('run')) await rm(runFolder(assignment, subject), { recursive: true, force: true });
    await inLanes(lanes, of('notice'), note);
    if (of('batches').length) await writeQueue();
    if (of('results').length) await writeResults(db, statePath);
    const signals = of('signal').map(({ subject: id, content: status }) => ({ id, status }));
    if (signals.length) settleSignals(signals);
  }

  /** The name and the text are those of the first time: the desktop takes the same commit once. */
  async function feed({ content }: Entry): Promise<void> {
    const { observed_at } = JSON.parse(content) as Commit;
    const name = `${String(observed_at).padStart(20, '0')}-${sha256(content)}.json`;
    await publish(`${feedFolder(statePath, partition)}/${name}`, content, observed_at);
  }

  async function history({ subject, content }: Entry): Promise<void> {
    const { record, observed_at } = JSON.parse(content) as Commit;
    const name = historyName(subject);
    await publish(`${historyFolder(statePath, partition)}/${name}`, JSON.stringify(record), observed_at);
    say({ module: 'history', status: 'changed', history_key: `${partition}/${name}` });
  }

  /** An agent that wakes up late can no longer answer. */
  async function closeReceipt(batch: string): Promise<void> {
    if (!existsSync(`${manifestsFolder(statePath)}/${batch}.json`)) return;
    const receipt: ReplyReceipt = { version: 1, batch_id: batch, complete: true, operations: {}, completed_at: now() };
    try {
      await atomicJSON(`${receiptsFolder(statePath)}/${batch}.json`, receipt, { createOnly: true });
    } catch (error) {
      if (systemCode(error) !== 'EEXIST') throw error;
    }
  }

  /** For reminders. What can't be read of the event or of the settings mustn't hold back deliveries. */
  async function note({ subject: id, content: handling }: Entry): Promise<void> {
    const text = statement<[string], string>(db, 'SELECT payload FROM task WHERE id = ?').pluck().get(id)!;
    const task: ReceivedTask = { version: 1, id, payload: JSON.parse(text) as ReceivedTask['payload'] };
    const wanted = assignment.configuration.notifications_enabled !== false;
    try {
      await createNotice(noticesFolder(statePath, partition), task, handling, wanted, now());
    } catch (error) {
      if (!(error instanceof Failure)) throw error;
      say({ module: 'notifications', error: error.message });
    }
  }

  // A full disk or a locked inbox loses nothing.
  return createErrand({ name: 'outbox', run: empty, timers });
}

interface Commit {
  record: ReceivedTask;
  observed_at: number;
}

/** A reader sees all of it or nothing, and takes the file's time for that of what it says. */
async function publish(file: string, text: string, time: number): Promise<void> {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  // Only we write here, so what a crash left behind is written over.
  const unfinished = `${file}.new`;
  const handle = await open(unfinished, 'w', 0o600);
  try {
    await handle.writeFile(text);
    await handle.utimes(time / 1000, time / 1000);
    await handle.sync();
  } finally {
    await handle.close();
  }
  await rename(unfinished, file);
}

function openBatches(db: Database) {
  // The first condition is that of the index.
  const open = `SELECT id, wait_reason FROM batch
    WHERE state <> 'closed' AND state IN ('queued', 'starting', 'running') ORDER BY first_at`;
  const rows = statement<[], { id: string; wait_reason: string }>(db, open).all();
  const entries = rows.map(({ id, wait_reason }) => [id, wait_reason ? { wait_reason } : {}]);
  return { version: 1, batches: Object.fromEntries(entries) as Record<string, { wait_reason?: string }> };
}
