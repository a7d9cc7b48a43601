/*
 * Deletes a device's history in a worker thread whose code is a string, and lets the caller await
 * its end. The file paths, the device and the resolved driver go in as worker data. The script
 * empties and shrinks the relations file first and the events file second. An error travels back
 * as a plain message, which becomes an Error again once the thread has exited.
 */
import { once } from 'node:events';
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';
import { domainFile } from './files.js';
import { lasting } from './sqlite.js';

/**
 * It runs outside this module, so it sees none of the imports: `lasting` is pasted in as text when
 * the module loads. In `empty`, rows 1 to 1200 with a count of 1000 give the ends 1000, 1200 and
 * then null, which stops the loop. The plus in `+device` keeps SQLite off an index on device, so
 * it walks the range of row ids.
 */
const script = `
  const { parentPort, workerData } = require('node:worker_threads');
  const { engine, relations, events, device } = workerData;

  function open(file) {
    const db = require(engine)(file, { timeout: 5000 });
    // Whatever happens, no entry may outlast its event. The log stays short: there may be hardly any room.
    db.exec('${lasting}; PRAGMA foreign_keys = ON; PRAGMA wal_autocheckpoint = 2000');
    return db;
  }

  // By rows: SQLite passes those of other devices only once.
  function empty(db, table, condition, count) {
    const end = db.prepare(\`SELECT max(rowid) FROM (SELECT rowid FROM \${table} WHERE rowid > ? ORDER BY rowid LIMIT ?)\`);
    const remove = db.prepare(\`DELETE FROM \${table} WHERE rowid > ? AND rowid <= ? AND +device = ? AND \${condition}\`);
    for (let after = 0, last; (last = end.pluck().get(after, count)) !== null; after = last) remove.run(after, last, device);
  }

  // Until then the file is as long as it was, with all that people wrote in it.
  function shrink(db) {
    try {
      db.exec('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
    } catch {
      // It needs room for what is left. Without it, new events take the place of the old ones.
    }
    db.close();
  }

  try {
    const entries = open(relations);
    empty(entries, 'timeline_entries', 'event_id IS NOT NULL', 1000);
    // Its space is what the rest needs.
    shrink(entries);
    const db = open(events);
    // SQLite would look through all receipts of the device for each event.
    db.prepare('DELETE FROM event_commit_receipts WHERE device = ?').run(device);
    empty(db, 'events', 'TRUE', 500);
    shrink(db);
  } catch ({ message, code }) {
    parentPort.postMessage({ message, code });
  }
`;

/** Deletes a device's events and their timeline entries in a thread of its own: others may read meanwhile. */
export async function deleteHistory(statePath: string, device: string): Promise<void> {
  const engine = createRequire(import.meta.url).resolve('better-sqlite3');
  const [relations, events] = [domainFile(statePath, 'relations'), domainFile(statePath, 'events')];
  // A worker takes over its parent's Node options by default; the empty list prevents that.
  const worker = new Worker(script, { eval: true, execArgv: [], workerData: { engine, relations, events, device } });
  let failure: { message: string; code?: string } | undefined;
  worker.once('message', (told) => (failure = told));
  // `once` rejects when the worker emits 'error', so a failure outside the script's own try
  // reaches the caller too.
  await once(worker, 'exit');
  if (failure) throw Object.assign(new Error(failure.message), { code: failure.code });
}
