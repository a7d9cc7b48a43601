import type { Database } from 'better-sqlite3';
import type { Stored } from '../data-contracts/index.js';
import { statement } from './storage/index.js';

/* Pieces that several queries share. */

export const parsed = <Row>(rows: { payload: string }[]) => rows.map(({ payload }) => JSON.parse(payload) as Row);

/** The bare column would make SQLite walk the whole device by id instead of finding the few rows first. */
export const byId = 'ORDER BY +id';

/** When a timeline entry happened, else when it was received or seen. Mostly the index alone knows. */
export const entryTime = `coalesce(nullif(occurred_at_ms, 0), nullif(json_extract(payload, '$.received_at'), 0),
  json_extract(payload, '$.observed_at'), 0)`;

/** Leaves out what belongs to the deleted bindings, which are bound as one JSON list. */
export const visible = (relationship: string, deleted: string) =>
  `${relationship} NOT IN (SELECT value FROM json_each(${deleted}))`;

/** Adds `holds_text`: SQLite folds the case of ASCII letters only, and its LIKE knows wildcards. */
export function registerSearch(db: Database): void {
  db.function('holds_text', { deterministic: true }, (text, sought) =>
    (text as string).toLowerCase().includes(sought as string) ? 1 : 0,
  );
}

/** The visible relationships of one conversation. */
export function relationshipsOf(
  db: Database,
  device: string,
  deleted: string,
  conversation: string,
): Stored<'relationships'>[] {
  const shown = `SELECT payload FROM relationships
    WHERE device = :device AND conversation_id = :conversation AND ${visible('id', ':deleted')} ${byId}`;
  return parsed(statement(db, shown).all({ device, deleted, conversation }));
}
