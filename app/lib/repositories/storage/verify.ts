/*
 * Reads databases through and throws at the first thing that is wrong; a plain return means that
 * all was in order. `verifyDB` looks at one file alone, `verifyReferences` at what the relations
 * say about the other two. Both let the version of the events file decide whether observations
 * come from the old table or from the view.
 */
import type { Database } from 'better-sqlite3';
import { Failure } from '../../contracts/failure.js';
import { validateRecord } from '../../data-contracts/index.js';
import { domainTables, type Domain } from '../../storage-migrations/sqlite/index.js';
import { versionOf } from './coordination.js';

/** From this version on the events file holds compact changes, read through the view. */
const observationsOf = (events: Database) => (versionOf(events) >= 3 ? 'event_history' : 'event_observations');

/** Checks the whole file: its pages, its foreign keys and every record. */
export function verifyDB(db: Database, domain: Domain, namespace_id: string): void {
  const sound = db.pragma('integrity_check', { simple: true }) === 'ok';
  if (!sound || db.prepare('PRAGMA foreign_key_check').get()) throw new Failure('domain_storage_integrity_failed');
  for (const table of [...domainTables[domain], 'metadata']) {
    // Rows from the view are still validated as `event_observations`, since `table` and not
    // `source` goes to `validateRecord`.
    const source = table === 'event_observations' ? observationsOf(db) : table;
    const records = db.prepare<[], [string, string]>(`SELECT device, payload FROM ${source}`).raw();
    // Iterating holds one row at a time, so a long history needn't fit in memory.
    for (const [device, payload] of records.iterate()) {
      validateRecord(table, JSON.parse(payload), { namespace_id, device });
    }
  }
}

/** Checks every reference between the three files, which no foreign key can guard. */
export function verifyReferences({ agents, events, relations }: Record<Domain, Database>): void {
  relations.prepare('ATTACH ? AS agents_file').run(agents.name);
  relations.prepare('ATTACH ? AS events_file').run(events.name);
  const missing = relations.prepare(danglingReference(observationsOf(events))).get();
  // Detached before the result is judged, so both names are free for the next check on this
  // connection even if a reference is missing.
  relations.exec('DETACH agents_file; DETACH events_file');
  if (missing) throw new Failure('domain_reference_missing');
}

/**
 * Works only inside a query that calls its own rows `row`; both halves of the query below do.
 */
const lostConversation = `NOT EXISTS (
  SELECT 1 FROM agents_file.conversations AS found WHERE found.device = row.device AND found.id = row.conversation_id
)`;

/**
 * A table name can't be a bound parameter, so it is put into the text. A null `event_id` or
 * `observation_id` is no lost reference by itself. But an entry with an observation and no event
 * is reported, because comparing `found.event_id` with NULL never holds.
 */
const danglingReference = (observations: string) => `
SELECT 1 FROM relationships AS row WHERE ${lostConversation}
UNION ALL
SELECT 1 FROM (
  SELECT device, conversation_id, event_id, json_extract(payload, '$.observation_id') AS observation_id
  FROM timeline_entries
) AS row
WHERE ${lostConversation}
  OR row.event_id IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM events_file.events AS found WHERE found.device = row.device AND found.id = row.event_id
  )
  OR row.observation_id IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM events_file.${observations} AS found
    WHERE found.device = row.device AND found.id = row.observation_id AND found.event_id = row.event_id
  )
LIMIT 1`;
