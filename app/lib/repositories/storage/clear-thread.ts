import { once } from 'node:events';
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';
import { domainFile } from './files.js';

const script = `
  const { engine, relations, events, device } = require('node:worker_threads').workerData;

  function open(file) {
    const db = require(engine)(file, { timeout: 5000 });
    // A loss of power may undo the latest deletions: the clearing is finished at the next start then.
    db.exec('PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON; PRAGMA wal_autocheckpoint = 25000');
    return db;
  }

  // By rows: SQLite passes those of other devices only once.
  function empty(db, table, condition, count) {
    const end = db.prepare(\`SELECT max(rowid) FROM (SELECT rowid FROM \${table} WHERE rowid > ? ORDER BY rowid LIMIT ?)\`);
    const remove = db.prepare(\`DELETE FROM \${table} WHERE rowid > ? AND rowid <= ? AND +device = ? AND \${condition}\`);
    for (let after = 0, last; (last = end.pluck().get(after, count)) !== null; after = last) remove.run(after, last, device);
    db.close();
  }

  empty(open(relations), 'timeline_entries', 'event_id IS NOT NULL', 10000);
  const db = open(events);
  // SQLite would look through all receipts of the device for each event.
  db.prepare('DELETE FROM event_commit_receipts WHERE device = ?').run(device);
  empty(db, 'events', 'TRUE', 2000);
`;

/** Deletes a device's events and their timeline entries in a thread of its own: others may read meanwhile. */
export async function deleteHistory(statePath: string, device: string): Promise<void> {
  const engine = createRequire(import.meta.url).resolve('better-sqlite3');
  const [relations, events] = [domainFile(statePath, 'relations'), domainFile(statePath, 'events')];
  await once(
    new Worker(script, { eval: true, execArgv: [], workerData: { engine, relations, events, device } }),
    'exit',
  );
}
