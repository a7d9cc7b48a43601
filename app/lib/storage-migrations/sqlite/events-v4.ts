/*
 * Adds three computed columns and two indexes to the events table. An ascending read of
 * page_order_ms gives the newest event first, because created_at 5000 becomes -5000. The checksum
 * covers the very text that is executed.
 */
import type { Database } from 'better-sqlite3';
import { checksum, type Migration } from './step.js';

/*
 * The newest-first order of the event list, as an index.
 * Released: never edit the text below.
 */

const definition = `
ALTER TABLE events ADD COLUMN page_order_ms INTEGER GENERATED ALWAYS AS (
  -coalesce(nullif(json_extract(payload, '$.created_at'), 0), json_extract(payload, '$.received_at'), 0)
) VIRTUAL;
ALTER TABLE events ADD COLUMN page_platform TEXT GENERATED ALWAYS AS (json_extract(payload, '$.provider')) VIRTUAL;
ALTER TABLE events ADD COLUMN legacy_sort_id INTEGER GENERATED ALWAYS AS (
  NOT (length(id) = 73 AND substr(id, 1, 9) = 'event:v1:' AND substr(id, 10) NOT GLOB '*[^0-9a-f]*')
) VIRTUAL;
CREATE INDEX event_page_order ON events (device, page_order_ms, id, page_platform);
CREATE INDEX event_legacy_sort ON events (device) WHERE legacy_sort_id = 1;
`;

export const eventPageMigration: Migration = {
  migration_id: 'events-v3-v4',
  from_version: 3,
  to_version: 4,
  checksum: checksum(definition),
};

/**
 * Needs the baseline events table and runs once per file, since adding a column that exists fails.
 */
export function addEventPageIndex(db: Database): void {
  db.exec(definition);
}
