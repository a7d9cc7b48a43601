/*
 * Raises an events database from version 2 to 3 with a single SQL text. New tables hold contents,
 * changes, receipts, heads and lookup keys, and the keys are filled at once from the events
 * already there. Old observations stay where they are: the view `event_history` puts them together
 * with the new changes, so a reader gets whole payloads from both. Triggers keep the alias and
 * batch keys in step with later writes to `events`.
 */
import type { Database } from 'better-sqlite3';
import { checksum, type Migration } from './step.js';

/*
 * Event history as compact changes: a content is stored once, a change holds only what moved.
 * Released: never edit the text below.
 */

const definition = `
CREATE TABLE event_contents (
  device TEXT NOT NULL,
  event_id TEXT NOT NULL,
  id TEXT NOT NULL,
  body TEXT NOT NULL CHECK (json_valid(body)),
  PRIMARY KEY (device, event_id, id),
  CHECK (json_extract(body, '$.id') IS event_id),
  FOREIGN KEY (device, event_id) REFERENCES events (device, id) ON DELETE CASCADE
);

CREATE TABLE event_changes (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  event_id TEXT NOT NULL,
  content_id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  changed_targets TEXT NOT NULL CHECK (json_valid(changed_targets) AND json_type(changed_targets) = 'array'),
  attempts TEXT NOT NULL CHECK (json_valid(attempts) AND json_type(attempts) = 'object'),
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.event_id') IS event_id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device),
  FOREIGN KEY (device, event_id, content_id) REFERENCES event_contents (device, event_id, id) ON DELETE CASCADE
);
CREATE INDEX change_event ON event_changes (device, event_id);

CREATE TABLE event_commit_receipts (
  device TEXT NOT NULL,
  source_key BLOB NOT NULL CHECK (typeof(source_key) = 'blob' AND length(source_key) = 32),
  event_id TEXT NOT NULL,
  digest BLOB NOT NULL CHECK (typeof(digest) = 'blob' AND length(digest) = 32),
  PRIMARY KEY (device, source_key),
  FOREIGN KEY (device, event_id) REFERENCES events (device, id) ON DELETE CASCADE
) WITHOUT ROWID;
CREATE INDEX receipt_event ON event_commit_receipts (device, event_id);

CREATE TABLE event_target_heads (
  device TEXT NOT NULL,
  event_id TEXT NOT NULL,
  target_id TEXT NOT NULL,
  observed_at INTEGER NOT NULL,
  attempts INTEGER CHECK (attempts >= 0),
  PRIMARY KEY (device, event_id, target_id),
  FOREIGN KEY (device, event_id) REFERENCES events (device, id) ON DELETE CASCADE
);

CREATE TABLE event_lookup_keys (
  device TEXT NOT NULL,
  kind TEXT NOT NULL,
  key TEXT NOT NULL,
  event_id TEXT NOT NULL,
  PRIMARY KEY (device, kind, key, event_id),
  FOREIGN KEY (device, event_id) REFERENCES events (device, id) ON DELETE CASCADE
) WITHOUT ROWID;
CREATE INDEX lookup_by_event ON event_lookup_keys (device, event_id);

INSERT INTO event_lookup_keys (device, kind, key, event_id)
SELECT DISTINCT events.device, 'alias', alias.value, events.id
FROM events, json_each(events.payload, '$.aliases') AS alias;

INSERT INTO event_lookup_keys (device, kind, key, event_id)
SELECT DISTINCT events.device, 'batch', json_extract(target.value, '$.batch_id'), events.id
FROM events, json_each(events.payload, '$.targets') AS target
WHERE json_extract(target.value, '$.batch_id') IS NOT NULL;

CREATE VIEW event_history (device, id, event_id, payload, changed_targets, attempts) AS
SELECT device, id, event_id, payload, NULL, NULL
FROM event_observations
UNION ALL
SELECT change.device, change.id, change.event_id,
  json_set(change.payload, '$.event', json_set(
    json_patch(content.body, json_extract(change.payload, '$.event')),
    '$.observed_at', json_extract(change.payload, '$.event.observed_at'),
    '$.updated_at', json_extract(change.payload, '$.event.updated_at'),
    '$.created_at', json_extract(change.payload, '$.event.created_at'),
    '$.received_at', json_extract(change.payload, '$.event.received_at')
  )),
  change.changed_targets, change.attempts
FROM event_changes AS change
JOIN event_contents AS content
  ON content.device = change.device AND content.event_id = change.event_id AND content.id = change.content_id;

CREATE TRIGGER index_event_insert AFTER INSERT ON events
BEGIN
  INSERT OR IGNORE INTO event_lookup_keys (device, kind, key, event_id)
  SELECT DISTINCT new.device, 'alias', value, new.id
  FROM json_each(new.payload, '$.aliases');
  INSERT OR IGNORE INTO event_lookup_keys (device, kind, key, event_id)
  SELECT DISTINCT new.device, 'batch', json_extract(value, '$.batch_id'), new.id
  FROM json_each(new.payload, '$.targets')
  WHERE json_extract(value, '$.batch_id') IS NOT NULL;
END;

CREATE TRIGGER index_event_update AFTER UPDATE OF payload ON events
WHEN json_extract(old.payload, '$.aliases') IS NOT json_extract(new.payload, '$.aliases')
  OR (SELECT json_group_array(json_extract(value, '$.batch_id')) FROM json_each(old.payload, '$.targets'))
    IS NOT (SELECT json_group_array(json_extract(value, '$.batch_id')) FROM json_each(new.payload, '$.targets'))
BEGIN
  DELETE FROM event_lookup_keys WHERE device = new.device AND event_id = new.id;
  INSERT OR IGNORE INTO event_lookup_keys (device, kind, key, event_id)
  SELECT DISTINCT new.device, 'alias', value, new.id
  FROM json_each(new.payload, '$.aliases');
  INSERT OR IGNORE INTO event_lookup_keys (device, kind, key, event_id)
  SELECT DISTINCT new.device, 'batch', json_extract(value, '$.batch_id'), new.id
  FROM json_each(new.payload, '$.targets')
  WHERE json_extract(value, '$.batch_id') IS NOT NULL;
END;
`;

/**
 * The checksum is derived from the SQL text itself, so even a changed space there gives another
 * step than the one noted in ledgers and backup tasks. A backup task with a different checksum is
 * refused. The id matters as well: `bringUpToDate` compares it with this very string to decide on
 * a backup, so under another id the step would run without one. The step applies only to a file
 * whose version is exactly 2.
 */
export const eventHistoryMigration: Migration = {
  migration_id: 'events-v2-v3',
  from_version: 2,
  to_version: 3,
  checksum: checksum(definition),
};

/**
 * The view rebuilds an event by laying a change over its content: a body with state "open" and a
 * change with state "closed" give "closed", and all other fields come from the body. In such a
 * patch null removes a field, so the four times are set again from the change afterwards; a time
 * that is null or absent there comes out as null. Rows from the old table have NULL for
 * `changed_targets` and `attempts`, which tells them from changes, where both are required.
 */
export function addEventHistory(db: Database): void {
  // Runs many statements without a transaction of its own, so the caller must hold one, or a
  // failure halfway would leave some tables behind. A second run fails, as the tables exist by
  // then. An event with the alias "x" twice and two targets of batch "b" gets two keys, because of
  // DISTINCT. The update trigger rebuilds an event's keys only if its aliases or its list of batch
  // ids changed, and leaves them alone on other updates.
  db.exec(definition);
}
