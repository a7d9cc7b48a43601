import type { Metadata, Provider } from '../../data-contracts/index.js';
import type { Checkpoint } from '../events/checkpoints-sqlite.js';
import { domainDB, meta, portionEnd, statement } from './index.js';

/*
 * Reads that walk through everything once, in portions small enough for the event loop.
 * The plus keeps SQLite from going by device, which would take it through all rows for each portion.
 */

/** The checkpoints among those rows that aren't simply "ok". Null after the last portion. */
export function oddCheckpointPortion(
  statePath: string,
  device: string,
  after: number,
  limit: number,
): { found: Checkpoint[]; last: number } | null {
  return domainDB(statePath, 'events', (db) => {
    const last = portionEnd(db, 'source_progress', after, limit);
    if (last === null) return null;
    const odd = `SELECT id, fingerprint, status FROM source_progress
      WHERE rowid > ? AND rowid <= ? AND +device = ? AND status <> 'ok'`;
    return { found: statement<unknown[], Checkpoint>(db, odd).all(after, last, device), last };
  });
}

/** The stored checkpoints of these sources. */
export function checkpointsOf(statePath: string, device: string, sources: readonly string[]): Map<string, Checkpoint> {
  const chosen = `SELECT id, fingerprint, status FROM source_progress
    WHERE device = ? AND id IN (SELECT value FROM json_each(?))`;
  const rows = domainDB(statePath, 'events', (db) =>
    statement<string[], Checkpoint>(db, chosen).all(device, JSON.stringify(sources)),
  );
  return new Map(rows.map((checkpoint) => [checkpoint.id, checkpoint]));
}

/** Forgets sources whose files are gone. */
export function dropCheckpoints(statePath: string, device: string, sources: readonly string[]): void {
  const drop = 'DELETE FROM source_progress WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  domainDB(statePath, 'events', (db) => statement(db, drop).run(device, JSON.stringify(sources)));
}

/** The rows of these events: a short way to remember them while the process runs. */
export function eventNumbers(statePath: string, device: string, events: readonly string[]): Map<string, number> {
  const chosen = `SELECT id, rowid AS number FROM events
    WHERE device = ? AND id IN (SELECT value FROM json_each(?))`;
  const rows = domainDB(statePath, 'events', (db) =>
    statement<string[], { id: string; number: number }>(db, chosen).all(device, JSON.stringify(events)),
  );
  return new Map(rows.map(({ id, number }) => [id, number]));
}

export function eventsNumbered(statePath: string, numbers: readonly number[]): string[] {
  if (numbers.length === 0) return [];
  const chosen = 'SELECT id FROM events WHERE rowid IN (SELECT value FROM json_each(?))';
  const rows = domainDB(statePath, 'events', (db) =>
    statement<string[], { id: string }>(db, chosen).all(JSON.stringify(numbers)),
  );
  return rows.map(({ id }) => id);
}

/** What one observation of an event tells of a delivery. */
export interface Delivery {
  event: string;
  /** The event's row. */
  number: number;
  binding: string | null;
  /** A batch that the event was once delivered with and isn't any more. */
  formerBatch: string | null;
}

/** Null after the last portion. */
export function deliveryPortion(
  statePath: string,
  device: string,
  table: 'event_changes' | 'event_observations',
  after: number,
  limit: number,
): { found: Delivery[]; last: number } | null {
  return domainDB(statePath, 'events', (db) => {
    const last = portionEnd(db, table, after, limit);
    if (last === null) return null;
    const delivered = `SELECT DISTINCT event_id AS event, events.rowid AS number,
        json_extract(target.value, '$.relationship.binding_id') AS binding,
        CASE WHEN NOT EXISTS (
          SELECT 1 FROM event_lookup_keys AS current
          WHERE current.device = :device AND kind = 'batch' AND key = json_extract(target.value, '$.batch_id')
            AND current.event_id = observation.event_id
        ) THEN json_extract(target.value, '$.batch_id') END AS formerBatch
      FROM ${table} AS observation CROSS JOIN json_each(observation.payload, '$.event.targets') AS target
        CROSS JOIN events ON events.device = :device AND events.id = observation.event_id
      WHERE observation.rowid > :after AND observation.rowid <= :last AND +observation.device = :device`;
    return { found: statement<[object], Delivery>(db, delivered).all({ after, last, device }), last };
  });
}

/** What names the notice of an event. */
export interface NoticeSource {
  number: number;
  provider: Provider;
  source_event_id: string;
  source: string;
}

/** Null after the last portion. */
export function noticeSourcePortion(
  statePath: string,
  device: string,
  after: number,
  limit: number,
): { found: NoticeSource[]; last: number } | null {
  return domainDB(statePath, 'events', (db) => {
    const last = portionEnd(db, 'events', after, limit);
    if (last === null) return null;
    const sources = `SELECT rowid AS number, json_extract(payload, '$.provider') AS provider,
        json_extract(payload, '$.source_event_id') AS source_event_id, json_extract(payload, '$.source.id') AS source
      FROM events WHERE rowid > ? AND rowid <= ? AND +device = ?`;
    return { found: statement<unknown[], NoticeSource>(db, sources).all(after, last, device), last };
  });
}

/** The bindings that are shown as relationships. */
export function relationshipIds(statePath: string, device: string): string[] {
  const all = 'SELECT id FROM relationships WHERE device = ?';
  const rows = domainDB(statePath, 'relations', (db) => statement<string[], { id: string }>(db, all).all(device));
  return rows.map(({ id }) => id);
}

/** What the last saved projection said of the whole history. */
export const relationsState = (statePath: string, device: string): Metadata =>
  domainDB(statePath, 'relations', (db) => meta(db, device));
