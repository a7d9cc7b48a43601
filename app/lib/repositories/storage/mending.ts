import { rmSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import { Failure, systemCode } from '../../contracts/failure.js';
import { isCorrupt, openDomainFile, setDatabaseAside, statement, transaction } from './sqlite.js';

/** How a database is made, and what it holds: by table, in SQL, whether a row can be read. */
export interface Contents {
  prepare(db: Database): void;
  tables: Readonly<Record<string, string>>;
}

/** Whatever else keeps it from being read is no damage. */
export function isSound(file: string, { prepare, tables }: Contents): boolean {
  return (
    readUnless(isCorrupt, file, (db) => {
      prepare(db);
      const unreadable = (table: string) => db.prepare(`SELECT 1 FROM ${table} WHERE NOT (${tables[table]})`).get();
      return db.pragma('quick_check(1)', { simple: true }) === 'ok' && !Object.keys(tables).some(unreadable);
    }) ?? false
  );
}

export function mend(file: string, contents: Contents): void {
  if (!isSound(file, contents)) renew(file, contents);
}

/**
 * Puts a new database in the place of a damaged one, which stays beside it. What can still be read goes on being used.
 * Nobody else may be at work in it.
 */
export function renew(file: string, { prepare, tables }: Contents, complete = (_: Database) => {}): void {
  const next = `${file}.next`;
  const removeNext = () => ['', '-wal', '-journal', '-shm'].forEach((part) => rmSync(next + part, { force: true }));
  removeNext();
  try {
    const db = openDomainFile(next);
    try {
      prepare(db);
      // A row whose parent is lost is still worth keeping.
      db.pragma('foreign_keys = OFF');
      transaction(db, () => {
        for (const [table, readable] of Object.entries(tables)) takeOver(db, file, table, readable);
        complete(db);
      });
      // Closing would bring its log into the file too, but says nothing when the disk is full.
      const isBusy = db.pragma('wal_checkpoint(TRUNCATE)', { simple: true }) !== 0;
      if (isBusy) throw new Failure('domain_storage_integrity_failed');
    } finally {
      db.close();
    }
    setDatabaseAside(file, next);
  } catch (error) {
    removeNext();
    throw error;
  }
}

/** From both ends if need be: what can't be read lies between them. */
function takeOver(db: Database, file: string, table: string, readable: string): void {
  const copy = (order: string) =>
    readUnless(isUnreadable, file, (damaged) => {
      const rows = damaged.prepare<[], unknown[]>(
        `SELECT *, rowid FROM ${table} WHERE ${readable} ORDER BY rowid ${order}`,
      );
      const columns = rows.columns().map(({ name }) => name);
      columns.splice(-1, 1, 'rowid');
      const insert = `INSERT OR IGNORE INTO ${table} (${columns.join()}) VALUES (${columns.map(() => '?').join()})`;
      for (const row of rows.raw().iterate()) statement(db, insert).run(row);
      return true;
    });
  if (!copy('ASC')) copy('DESC');
}

/** Undefined after a failure that is `expected`. */
export function readUnless<Result>(
  expected: (error: unknown) => boolean,
  file: string,
  read: (db: Database) => Result,
): Result | undefined {
  let db: Database | undefined;
  try {
    db = openDomainFile(file);
    return read(db);
  } catch (error) {
    if (expected(error)) return undefined;
    throw error;
  } finally {
    db?.close();
  }
}

/** Of a damaged database even a table may be missing. Of any other one this would be a fault of ours. */
export const isUnreadable = (error: unknown): boolean => isCorrupt(error) || systemCode(error) === 'SQLITE_ERROR';
