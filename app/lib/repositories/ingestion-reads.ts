import type { Metadata } from '../data-contracts/index.js';
import type { Checkpoint } from './checkpoints-sqlite.js';
import { domainDB, domainFile, meta, openDomainFile, statement } from './storage/index.js';

/*
 * Reads that walk through everything once, in portions small enough for the event loop.
 * The plus keeps SQLite from going by device, which would take it through all rows for each portion.
 */

interface Row {
  row: number;
}

/** Checkpoints after that row, in the order in which they were first written. */
export function checkpointPortion(statePath: string, device: string, after: number, limit: number) {
  const next = `SELECT rowid AS row, id, fingerprint, status FROM source_progress
    WHERE rowid > ? AND +device = ? ORDER BY rowid LIMIT ?`;
  return domainDB(statePath, 'events', (db) =>
    statement<unknown[], Checkpoint & Row>(db, next).all(after, device, limit),
  );
}

/** Forgets sources whose files are gone. */
export function dropCheckpoints(statePath: string, device: string, sources: readonly string[]): void {
  const drop = 'DELETE FROM source_progress WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  domainDB(statePath, 'events', (db) => statement(db, drop).run(device, JSON.stringify(sources)));
}

export interface FormerBatch {
  event: string;
  batch: string;
}

/** Batches that an event was once delivered with and isn't any more. Null after the last portion. */
export function formerBatchPortion(
  statePath: string,
  device: string,
  table: 'event_changes' | 'event_observations',
  after: number,
  limit: number,
): { found: FormerBatch[]; last: number } | null {
  return domainDB(statePath, 'events', (db) => {
    const end = `SELECT max(rowid) AS row FROM
      (SELECT rowid FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ?)`;
    const last = statement<number[], { row: number | null }>(db, end).get(after, limit)!.row;
    if (last === null) return null;
    const former = `SELECT DISTINCT event_id AS event, json_extract(target.value, '$.batch_id') AS batch
      FROM ${table} AS observation, json_each(observation.payload, '$.event.targets') AS target
      WHERE observation.rowid > :after AND observation.rowid <= :last AND +observation.device = :device
        AND batch IS NOT NULL
        AND NOT EXISTS (
          SELECT 1 FROM event_lookup_keys AS current
          WHERE current.device = :device AND kind = 'batch' AND key = batch AND current.event_id = observation.event_id
        )`;
    return { found: statement<[object], FormerBatch>(db, former).all({ after, last, device }), last };
  });
}

/** What the last saved projection said of the whole history. */
export const relationsState = (statePath: string, device: string): Metadata =>
  domainDB(statePath, 'relations', (db) => meta(db, device));

/**
 * Keeps the files open through many entries into the storage: whoever closes the last connection
 * has to flush the file. The connections only wait; they never hold a lock.
 */
export function keepStoresOpen(statePath: string): () => void {
  const open = (['events', 'relations'] as const).map((domain) => {
    const db = openDomainFile(domainFile(statePath, domain));
    statement(db, 'SELECT 1 FROM metadata LIMIT 1').get();
    return db;
  });
  return () => open.forEach((db) => db.close());
}
