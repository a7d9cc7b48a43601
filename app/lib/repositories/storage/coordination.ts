/*
 * Keeps the database that holds a store's name, its jobs and its hidden events. Opening it creates
 * the tables and the name together when the version is 0, and otherwise reads what is there. Jobs
 * are JSON text under their id, so storing one again replaces its earlier phase.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { Failure } from '../../contracts/failure.js';
import { openDomainFile, statement, transaction } from './sqlite.js';

/** A durable record of work in several steps. It is never deleted. */
export interface Job {
  id: string;
  kind?: string;
  phase: string;
}

/**
 * The version is rolled back along with the tables: a creation that breaks off leaves 0, and the
 * next opening starts afresh.
 */
const tables = `
CREATE TABLE identity (namespace_id TEXT PRIMARY KEY);
CREATE TABLE operations (id TEXT PRIMARY KEY, payload TEXT NOT NULL CHECK (json_valid(payload)));
CREATE TABLE hidden_events (device TEXT NOT NULL, event_id TEXT NOT NULL, PRIMARY KEY (device, event_id));
PRAGMA user_version = 1;
`;

/** Opens the file that names an account's store and keeps its jobs. `name`: what a new one is called. */
export function openCoordination(
  file: string,
  name = `local:${randomUUID()}`,
): { control: Database; namespace_id: string } {
  const control = openDomainFile(file);
  try {
    const version = versionOf(control);
    if (version !== 0 && version !== 1) throw new Failure('domain_storage_upgrade_required');
    if (version === 0) {
      transaction(control, () => {
        control.exec(tables);
        control.prepare('INSERT INTO identity VALUES (?)').run(name);
      });
    }
    // The stored name wins; `name` counts only when the file is new.
    const namespace_id = control.prepare<[], string>('SELECT namespace_id FROM identity').pluck().get();
    if (!namespace_id) throw new Failure('domain_storage_integrity_failed');
    return { control, namespace_id };
  } catch (error) {
    // After a success the caller owns the connection. After a failure nobody else could close it.
    control.close();
    throw error;
  }
}

export function versionOf(db: Database): number {
  return db.pragma('user_version', { simple: true }) as number;
}

export function readJob<Kind extends Job>(control: Database, id: string): Kind | undefined {
  const row = statement<[string], { payload: string }>(control, 'SELECT payload FROM operations WHERE id = ?').get(id);
  return row && (JSON.parse(row.payload) as Kind);
}

export function storeJob(control: Database, job: Job): void {
  const upsert = `INSERT INTO operations VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET payload = excluded.payload`;
  // The payload is replaced as a whole, so a caller must pass the complete job, not just the
  // changed fields.
  statement(control, upsert).run(job.id, JSON.stringify(job));
}
