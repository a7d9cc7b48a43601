import type { Database } from 'better-sqlite3';
import type { Pace } from '../../domain/pace.js';
import type { Domain } from '../../storage-migrations/sqlite/index.js';
import { domainDB } from './domain-db.js';
import { statement, transaction } from './sqlite.js';

/** Does a little after that row, and tells how far it came; null at the end. */
export type Portion = (db: Database, after: number) => number | null;

/** Works through a long table while everything else goes on. Each slice is a transaction. */
export async function inSlices(statePath: string, domain: Domain, portion: Portion, pace: Pace): Promise<void> {
  for (let after: number | null = 0; after !== null;) {
    await pace.rest();
    domainDB(statePath, domain, (db) =>
      transaction(db, () => {
        do after = portion(db, after!);
        while (after !== null && !pace.due);
      }),
    );
  }
}

/** The last of the next rows of a table; null when there are no more. */
export function portionEnd(db: Database, table: string, after: number, limit: number): number | null {
  const end = `SELECT max(rowid) AS row FROM (SELECT rowid FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ?)`;
  return statement<number[], { row: number | null }>(db, end).get(after, limit)!.row;
}

/** Deletes a device's rows. SQLite passes each of the others only once. */
export function deletion(table: string, device: string, count: number): Portion {
  const remove = `DELETE FROM ${table} WHERE rowid > ? AND rowid <= ? AND +device = ?`;
  return (db, after) => {
    const last = portionEnd(db, table, after, count);
    if (last !== null) statement(db, remove).run(after, last, device);
    return last;
  };
}

/** Before their events: SQLite would look through all receipts of the device for each of these. */
export function receiptDeletion(device: string): Portion {
  const remove = `DELETE FROM event_commit_receipts WHERE device = :device AND source_key IN (
    SELECT source_key FROM event_commit_receipts WHERE device = :device ORDER BY source_key LIMIT 500)`;
  return (db) => (statement(db, remove).run({ device }).changes > 0 ? 0 : null);
}
