/*
 * Fills in the delivery entries of a timeline, in place, from the event database. One function
 * adds the details stored with the change behind an entry, the other the status that the event
 * holds now. Both gather the distinct ids, fetch their rows with one query and match them to
 * entries through a joined key.
 */
import type { Database } from 'better-sqlite3';
import type { DeliveryDetails, TimelineEntry } from '../../contracts/artifacts/relationship-views.js';
import type { DeliveryTarget } from '../../data-contracts/index.js';
import { attemptsOf, type Attempts } from '../../domain/events/event-changes.js';
import { domainDB, statement } from '../storage/index.js';

/* What the event history knows of the deliveries in a timeline. */

const keyOf = (...ids: unknown[]) => ids.join('\0');

/** Adds what was recorded with each delivery. That never changes. */
export function addRecordedDetails(db: Database, device: string, entries: readonly TimelineEntry[]): void {
  // Without an observation id there is no recorded change to look up.
  const deliveries = entries.filter(({ kind, observation_id }) => kind === 'delivery' && observation_id);
  if (deliveries.length === 0) return;
  const observations = new Set(deliveries.map(({ observation_id }) => observation_id));
  const recorded = recordedDetails(db, device, observations);
  for (const entry of deliveries) {
    const details = recorded.get(keyOf(entry.observation_id, entry.source.id));
    // An entry without a match stays unmarked. With one, details that the target lacks are
    // assigned as undefined and replace what the entry had.
    if (details) Object.assign(entry, details, { recorded_change: true });
  }
}

function recordedDetails(
  db: Database,
  device: string,
  observations: ReadonlySet<unknown>,
): Map<string, DeliveryDetails> {
  // The ids travel as one JSON parameter, so the statement is the same for any number of them.
  const changes = `SELECT id, json_extract(payload, '$.event.targets') AS targets, attempts FROM event_changes
    WHERE device = ? AND id IN (SELECT value FROM json_each(?))`;
  const rows = statement<string[], Record<'id' | 'targets' | 'attempts', string>>(db, changes);
  const found = new Map<string, DeliveryDetails>();
  for (const row of rows.all(device, JSON.stringify([...observations]))) {
    const attempts = JSON.parse(row.attempts) as Attempts;
    // A change with two targets yields two map entries, each with its own share of the attempts.
    for (const { id, failure_cause, wait_reason, skip_reason } of JSON.parse(row.targets) as DeliveryTarget[]) {
      found.set(keyOf(row.id, id), { failure_cause, wait_reason, skip_reason, attempts: attemptsOf(attempts, id) });
    }
  }
  return found;
}

/** Adds what has become of each delivery by now. */
export function addCurrentStatuses(statePath: string, device: string, entries: readonly TimelineEntry[]): void {
  const deliveries = entries.filter(({ kind }) => kind === 'delivery');
  // Spares opening the database when there is nothing to fill in.
  if (deliveries.length === 0) return;
  // `json_each` makes one row per target. It has an `id` column of its own, so the event's must be
  // qualified.
  const targets = `SELECT events.id AS event, json_extract(value, '$.id') AS target,
      json_extract(value, '$.relationship.binding_id') AS binding, json_extract(value, '$.status') AS status
    FROM events, json_each(payload, '$.targets')
    WHERE device = ? AND events.id IN (SELECT value FROM json_each(?))`;
  const events = JSON.stringify([...new Set(deliveries.map(({ event_id }) => event_id))]);
  const rows = domainDB(statePath, 'events', (db) =>
    statement<string[], Record<'event' | 'target' | 'binding' | 'status', string>>(db, targets).all(device, events),
  );
  // The binding belongs to the key, so a status reaches an entry only if the target still names
  // the same relationship.
  const statuses = new Map(rows.map((row) => [keyOf(row.event, row.target, row.binding), row.status]));
  for (const entry of deliveries) {
    // Without a match this sets undefined, even over an earlier status.
    entry.current_status = statuses.get(keyOf(entry.event_id, entry.source.id, entry.relationship_id));
  }
}
