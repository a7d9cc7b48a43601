/*
 * Opens the SQLite file that holds the artifact bindings, brings its tables up to date and closes
 * it again, all around a single callback. The code that checks and renews a damaged file gets the
 * same preparation through `bindingContents`, with a condition that a sound row of each table
 * meets. As the connection ends with the call, a callback has to return finished values and not a
 * statement that is still reading.
 */
import type { Database } from 'better-sqlite3';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { Contents } from '../storage/mending.js';
import { openDomainFile, transaction } from '../storage/sqlite.js';

export const artifactDatabaseFile = (statePath: string) => `${statePath}.bindings.sqlite`;

/** A connection to the account's bindings, for the length of the call. */
export function artifactDatabase<Result>(statePath: string, run: (db: Database) => Result): Result {
  const db = open(artifactDatabaseFile(statePath));
  try {
    // Inside the `try`, so that a refused version still closes the connection.
    prepare(db);
    return run(db);
  } finally {
    db.close();
  }
}

function open(file: string): Database {
  try {
    return openDomainFile(file);
  } catch (error) {
    // Other errors pass through unchanged. The one that is renamed stays attached as the cause.
    if (codeOf(error) !== 'domain_storage_invalid') throw error;
    throw new Failure('artifact_storage_permissions', { cause: error });
  }
}

/**
 * One artifact has at most one binding, and one binding id at most one artifact. Rows are inserted
 * by position, so the order of the columns matters.
 */
const bindings = `
  CREATE TABLE IF NOT EXISTS artifact_bindings (
    object_key TEXT PRIMARY KEY COLLATE BINARY,
    binding_id TEXT NOT NULL UNIQUE COLLATE BINARY,
    device_id TEXT NOT NULL COLLATE BINARY,
    status TEXT NOT NULL,
    revision INTEGER NOT NULL,
    payload TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS artifact_bindings_sync ON artifact_bindings (device_id, status, object_key);
  PRAGMA user_version = 1`;

/* These came later, without a version of their own. */
const deletions = `
  CREATE TABLE IF NOT EXISTS artifact_revocations (
    object_key TEXT PRIMARY KEY,
    binding_id TEXT NOT NULL UNIQUE,
    device_id TEXT NOT NULL,
    deleted_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS artifact_deletions (
    binding_id TEXT PRIMARY KEY,
    device_id TEXT NOT NULL,
    object_key TEXT NOT NULL,
    request TEXT,
    local_complete INTEGER NOT NULL DEFAULT 0,
    remote_complete INTEGER NOT NULL DEFAULT 0,
    error TEXT NOT NULL DEFAULT ''
  )`;

/**
 * The CASE keeps `->>` away from invalid JSON, where it would raise an error. `IS` gives true or
 * false even when a member is missing.
 */
export const bindingContents: Contents = {
  prepare,
  tables: {
    // One row that contradicts itself would make every list fail.
    artifact_bindings: `CASE WHEN json_valid(payload) THEN
      payload ->> '$.origin.id' IS binding_id AND payload ->> '$.origin.status' IS status
      AND payload ->> '$.device_id' IS device_id AND payload ->> '$.object.externalId' IS object_key
      AND format('artifact:v%s:%s:%s:%s:%s', payload ->> '$.object.identity_version', payload ->> '$.object.provider',
        payload ->> '$.object.instance', payload ->> '$.object.kind', payload ->> '$.object.native_id') IS object_key
      ELSE FALSE END`,
    artifact_revocations: 'TRUE',
    artifact_deletions: 'request IS NULL OR json_valid(request)',
  },
};

function prepare(db: Database): void {
  const version = db.pragma('user_version', { simple: true });
  // Comes before the first write, so a file with another version stays untouched.
  if (version !== 0 && version !== 1) throw new Failure('artifact_storage_upgrade_required');
  // SQLite can't switch to WAL inside a transaction, so this precedes it.
  db.pragma('journal_mode = WAL');
  // The version is set in the same transaction as the table, so a file at 1 has both or neither.
  if (version === 0) transaction(db, () => db.exec(bindings));
  // Runs at every opening, because a file at version 1 may still lack these tables.
  db.exec(deletions);
}
