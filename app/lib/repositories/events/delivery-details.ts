import type { Database } from 'better-sqlite3';
import type { DeliveryTarget, ObservationFields, Stored } from '../../data-contracts/index.js';
import { attemptsOf, type Attempts } from './event-history-sqlite.js';
import { domainDB, statement } from '../storage/index.js';

type Recorded = Pick<DeliveryTarget, 'failure_cause' | 'wait_reason' | 'skip_reason'> & { attempts?: number };

/** What the event history knows of a delivery in a timeline. */
export interface DeliveryDetails extends Recorded {
  /** The entry stands for a recorded change, not for an older snapshot. */
  recorded_change?: true;
  /** What has become of it by now. */
  current_status?: string;
}

type Entry = Pick<Stored<'timeline_entries'>, 'kind' | 'source' | 'relationship_id' | 'event_id' | 'observation_id'> &
  DeliveryDetails;

/** Two queries, however long the timeline is. */
export function addDeliveryDetails(statePath: string, device: string, entries: readonly Entry[]): void {
  const deliveries = entries.filter(({ kind, observation_id }) => kind === 'delivery' && observation_id);
  if (deliveries.length === 0) return;
  domainDB(statePath, 'events', (db) => {
    const recorded = recordedDetails(db, device, new Set(deliveries.map(({ observation_id }) => observation_id)));
    const statuses = currentStatuses(db, device, new Set(deliveries.map(({ event_id }) => event_id)));
    for (const entry of deliveries) {
      const details = recorded.get(keyOf(entry.observation_id, entry.source.id));
      if (details) Object.assign(entry, details, { recorded_change: true });
      const status = statuses.get(keyOf(entry.event_id, entry.source.id, entry.relationship_id));
      if (status) entry.current_status = status;
    }
  });
}

const keyOf = (...ids: unknown[]) => JSON.stringify(ids);

function recordedDetails(db: Database, device: string, observations: ReadonlySet<unknown>): Map<string, Recorded> {
  const changes = `SELECT payload, attempts FROM event_changes
    WHERE device = ? AND id IN (SELECT value FROM json_each(?))`;
  const rows = statement<string[], { payload: string; attempts: string }>(db, changes);
  const found = new Map<string, Recorded>();
  for (const row of rows.iterate(device, JSON.stringify([...observations]))) {
    const { id, event } = JSON.parse(row.payload) as ObservationFields;
    const attempts = JSON.parse(row.attempts) as Attempts;
    for (const { id: target, failure_cause, wait_reason, skip_reason } of event.targets) {
      found.set(keyOf(id, target), {
        ...{ failure_cause, wait_reason, skip_reason },
        attempts: attemptsOf(attempts, target),
      });
    }
  }
  return found;
}

function currentStatuses(db: Database, device: string, events: ReadonlySet<unknown>): Map<string, string> {
  const targets = `SELECT events.id AS event, json_extract(value, '$.id') AS target,
      json_extract(value, '$.relationship.binding_id') AS binding, json_extract(value, '$.status') AS status
    FROM events, json_each(payload, '$.targets')
    WHERE device = ? AND events.id IN (SELECT value FROM json_each(?))`;
  const rows = statement<string[], Record<'event' | 'target' | 'binding' | 'status', string>>(db, targets);
  const found = rows.all(device, JSON.stringify([...events]));
  return new Map(found.map((row) => [keyOf(row.event, row.target, row.binding), row.status]));
}
