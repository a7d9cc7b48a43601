/*
 * Finds, checks and opens the SQLite file that holds the reviews of one owner. Callers hand in a
 * function that gets the open database; the file is opened for that call and closed after it.
 * Reading falls back to a given value when the file or table is absent, while writing first brings
 * the schema into being. Both ask the context whether it is still current and check the file's
 * mode before they open it.
 */
import { lstatSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { ProfileView } from '../../../contracts/profile.js';
import { Failure } from '../../../contracts/failure.js';
import { sha256 } from '../../../domain/facts.js';
import { mend, type Contents } from '../../storage/mending.js';
import { openDomainFile, statement } from '../../storage/sqlite.js';

/*
 * What this device knows of its website reviews. The application and the Bridge both write here, so every change is one
 * guarded statement or one short transaction, and nobody keeps the file open.
 */

export interface ReviewContext {
  readonly owner: Pick<ProfileView, 'baseURL' | 'spaceId' | 'deviceId'>;
  readonly statePath: string;
  assertCurrent(): void;
}

const schema = `
CREATE TABLE IF NOT EXISTS rounds (
  id TEXT PRIMARY KEY,
  request_id TEXT NOT NULL UNIQUE,
  target TEXT NOT NULL,
  url TEXT NOT NULL,
  prefix TEXT NOT NULL,
  title TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS round_lifecycle (
  round_id TEXT PRIMARY KEY REFERENCES rounds(id),
  epoch TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS jobs (
  ref TEXT PRIMARY KEY,
  round_id TEXT NOT NULL REFERENCES rounds(id),
  feedback TEXT NOT NULL,
  revision INTEGER NOT NULL,
  body TEXT,
  phase TEXT NOT NULL,
  UNIQUE (round_id, feedback, revision)
);
CREATE INDEX IF NOT EXISTS jobs_phase ON jobs(phase);
CREATE TABLE IF NOT EXISTS reports (
  ref TEXT NOT NULL REFERENCES jobs(ref),
  sequence INTEGER NOT NULL,
  payload TEXT NOT NULL,
  fingerprint TEXT NOT NULL DEFAULT '',
  sent INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (ref, sequence)
);
CREATE INDEX IF NOT EXISTS reports_unsent ON reports(sent, ref, sequence);
CREATE TABLE IF NOT EXISTS browser_check (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  version TEXT NOT NULL,
  checked_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS collaboration_settings (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  enabled INTEGER NOT NULL
);`;

const contents: Contents = {
  prepare(db) {
    db.pragma('journal_mode = WAL');
    // Runs before every write, which `IF NOT EXISTS` makes harmless: a file that lacks a later
    // table gains it here, but a table that exists keeps its columns as they are.
    db.exec(schema);
  },
  tables: {
    rounds: 'json_valid(target)',
    round_lifecycle: 'TRUE',
    jobs: 'body IS NULL OR json_valid(body)',
    reports: 'json_valid(payload)',
    browser_check: 'TRUE',
    collaboration_settings: 'TRUE',
  },
};

export const hashReview = (text: string): string => sha256(text);

export function reviewFile({ owner, statePath }: ReviewContext): string {
  const { baseURL, spaceId, deviceId } = owner;
  // The NUL between the parts keeps their borders: without it "ab" and "c" would hash like "a" and
  // "bc", and two owners would share a file.
  return `${statePath}.reviews-${hashReview([baseURL, spaceId, deviceId].join('\0'))}.sqlite`;
}

/** Of each device id that this computer has had. */
export function reviewFiles(statePath: string): string[] {
  const folder = dirname(statePath);
  const names = readdirSync(folder).filter((name) => name.startsWith(`${basename(statePath)}.reviews-`));
  // The ending leaves out SQLite's side files, such as `.sqlite-wal`, which begin with the same
  // prefix.
  return names.filter((name) => name.endsWith('.sqlite')).map((name) => join(folder, name));
}

/** `missing` while there is no such file or table: looking never makes one. */
export function readReviews<Result>(
  context: ReviewContext,
  table: string,
  missing: Result,
  run: (db: Database) => Result,
): Result {
  context.assertCurrent();
  const file = reviewFile(context);
  if (!isThere(file)) return missing;
  return opened(file, (db) => {
    const known = statement(db, `SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`).get(table);
    return known ? run(db) : missing;
  });
}

export function writeReviews<Result>(context: ReviewContext, run: (db: Database) => Result): Result {
  context.assertCurrent();
  const file = reviewFile(context);
  // Called only for its exception: an absent file is fine here, since opening makes it.
  isThere(file);
  return opened(file, (db) => {
    contents.prepare(db);
    return run(db);
  });
}

/** Before anybody works with it. */
export function mendReviews(file: string): void {
  if (isThere(file)) mend(file, contents);
}

/** Other stores are mended when others may read them. This one decides what agents are asked to do. */
function isThere(file: string): boolean {
  const info = lstatSync(file, { throwIfNoEntry: false });
  // `lstatSync` doesn't follow links, so a symbolic link fails as no regular file. Any right for
  // group or others fails too: 0o644 & 0o077 leaves 0o044, while 0o600 leaves 0.
  if (info && (!info.isFile() || info.mode & 0o077)) throw new Failure('review_storage_permissions');
  return info !== undefined;
}

/**
 * `run` has to finish synchronously and return plain values: the database is closed as soon as it
 * returns or throws, so a statement or iterator handed out would be useless.
 */
export function opened<Result>(file: string, run: (db: Database) => Result): Result {
  const db = openDomainFile(file);
  try {
    return run(db);
  } finally {
    db.close();
  }
}
