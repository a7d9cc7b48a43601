import { chmodSync, closeSync, existsSync, linkSync, lstatSync, mkdirSync, openSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import SQLite, { type Database, type Statement } from 'better-sqlite3';
import { codeOf, Failure, systemCode } from '../../contracts/failure.js';

/**
 * What was committed outlives a power cut. Without EXTRA a rollback journal that was removed may come back and undo it,
 * and without "fullfsync" a Mac leaves it in the disk's own memory.
 */
export const lasting = 'PRAGMA synchronous = EXTRA; PRAGMA fullfsync = ON';

/**
 * Opens a database file, creating it where it is missing. The caller closes the connection.
 *
 * An existing file is never opened except by SQLite: closing any other descriptor of it
 * would silently drop the locks that this process holds on it.
 */
export function openDomainFile(file: string): Database {
  const mode = modeOf(file);
  if (mode === undefined) create(file);
  else if (mode !== 0o600) chmodSync(file, 0o600);
  const db = new SQLite(file, { timeout: 5000 });
  try {
    // Whoever commits writes a full log back: the shorter it is, the shorter everything else has to wait. Its file
    // would stay as large as the largest transaction ever.
    db.exec(`${lasting}; PRAGMA foreign_keys = ON;
      PRAGMA wal_autocheckpoint = 500; PRAGMA journal_size_limit = 16777216`);
  } catch (error) {
    db.close();
    throw error;
  }
  return db;
}

function modeOf(file: string): number | undefined {
  const info = lstatSync(file, { throwIfNoEntry: false });
  if (info && !info.isFile()) throw new Failure('domain_storage_invalid');
  return info && info.mode & 0o777;
}

function create(file: string): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  try {
    closeSync(openSync(file, 'wx', 0o600));
  } catch (error) {
    // Another process was quicker; what it made must pass the same test.
    if (systemCode(error) !== 'EEXIST') throw error;
    modeOf(file);
  }
}

/** Stored JSON counts as well: the engine reads it for indexes and checks, and has no code of its own for it. */
export const isCorrupt = (error: unknown): boolean =>
  /^SQLITE_(CORRUPT|NOTADB)/.test(systemCode(error) ?? '') ||
  (systemCode(error) === 'SQLITE_ERROR' && codeOf(error) === 'malformed JSON');

/** Out of the way of a new one, with all that belongs to it. `next` takes its place: at no moment is there none. */
export function setDatabaseAside(file: string, next?: string): void {
  const kept = `${file}.damaged-${Date.now()}`;
  // The logs first: to a new database they would bring the old damage.
  for (const part of ['-wal', '-journal', '-shm']) {
    if (existsSync(file + part)) renameSync(file + part, kept + part);
  }
  if (next) {
    linkSync(file, kept);
    renameSync(next, file);
  } else if (existsSync(file)) renameSync(file, kept);
}

/** Everything `run` writes, or nothing. Inside another transaction it is kept only if that one is. */
export function transaction<Result>(db: Database, run: () => Result): Result {
  const [begin, end, undo] = db.inTransaction
    ? ['SAVEPOINT part', 'RELEASE part', 'ROLLBACK TO part; RELEASE part']
    : ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK'];
  statement(db, begin).run();
  try {
    const result = finished(run());
    statement(db, end).run();
    return result;
  } catch (error) {
    if (db.inTransaction) db.exec(undo);
    throw error;
  }
}

/** Refuses a promise: its work would go on after the storage was closed. */
export function finished<Result>(result: Result): Result {
  if (typeof (result as { then?: unknown } | null | undefined)?.then !== 'function') return result;
  Promise.resolve(result).catch(() => {});
  throw new Failure('domain_storage_async_callback');
}

const prepared = new WeakMap<Database, Map<string, Statement<any[], any>>>();

/** A statement that is prepared once for its connection. */
export function statement<Parameters extends unknown[] = any[], Row = any>(
  db: Database,
  sql: string,
): Statement<Parameters, Row> {
  let known = prepared.get(db);
  if (!known) prepared.set(db, (known = new Map()));
  let found = known.get(sql);
  if (!found) known.set(sql, (found = db.prepare(sql)));
  return found as Statement<Parameters, Row>;
}
