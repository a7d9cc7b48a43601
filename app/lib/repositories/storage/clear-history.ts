import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { createPace } from '../../host/journal/pace.js';
import { raiseRevision, underWay, type ClearJob } from './clear-step.js';
import { storeJob } from './coordination.js';
import { domainDB } from './domain-db.js';
import { withDomainStorage, type GateContext, type GateOptions } from './gate.js';
import { keepStoresOpen } from './kept-open.js';
import { statement, transaction } from './sqlite.js';
import type { Domain } from '../../storage-migrations/sqlite/index.js';

/**
 * Removes the device's stored events for good, in slices that let everything else go on.
 * A crash leaves a job that the next entry finishes.
 */
export async function clearStoredHistory(
  statePath: string,
  device: string,
  { onProgress }: Pick<GateOptions, 'onProgress'> = {},
): Promise<void> {
  const job = withDomainStorage(statePath, (context) => plan(context, device));
  underWay.add(job);
  const close = keepStoresOpen(statePath);
  try {
    onProgress?.({ phase: 'planned' });
    await deleteInSlices(statePath, device, 'relations', eventEntries);
    await deleteInSlices(statePath, device, 'events', receipts);
    await deleteInSlices(statePath, device, 'events', events);
  } finally {
    close();
    underWay.delete(job);
  }
  // Every entry finishes such a job. For this one hardly anything is left.
  withDomainStorage(statePath, () => undefined, { onProgress });
}

/** From here on the events are gone for everybody who asks `eventIsHidden`. */
function plan({ statePath, control, namespace_id }: GateContext, device: string): string {
  const job: ClearJob = {
    id: `clear-history:${randomUUID()}`,
    kind: 'clear_history',
    namespace_id,
    device,
    phase: 'planned',
    started_at_ms: Date.now(),
  };
  domainDB(statePath, 'events', (db) =>
    transaction(control, () => {
      const hide = control.prepare('INSERT INTO hidden_events VALUES (?, ?) ON CONFLICT DO NOTHING');
      const ids = db.prepare<[string], string>('SELECT id FROM events WHERE device = ?').pluck();
      for (const id of ids.iterate(device)) hide.run(device, id);
      storeJob(control, job);
    }),
  );
  return job.id;
}

/** Deletes among the rows after this one, and tells how far it came; null at the end. */
type DeleteSome = (db: Database, device: string, after: number) => number | null;

async function deleteInSlices(statePath: string, device: string, domain: Domain, some: DeleteSome): Promise<void> {
  const pace = createPace();
  for (let after: number | null = 0; after !== null;) {
    await pace.rest();
    domainDB(statePath, domain, (db) =>
      transaction(db, () => {
        do after = some(db, device, after!);
        while (after !== null && !pace.due);
        raiseRevision(db, device);
      }),
    );
  }
}

const eventEntries = inRowOrder('timeline_entries', 'event_id IS NOT NULL', 200);
const events = inRowOrder('events', 'TRUE', 20);

function inRowOrder(table: string, condition: string, count: number): DeleteSome {
  const end = `SELECT max(rowid) AS last FROM (SELECT rowid FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ${count})`;
  const remove = `DELETE FROM ${table} WHERE rowid > ? AND rowid <= ? AND +device = ? AND ${condition}`;
  return (db, device, after) => {
    const { last } = statement<[number], { last: number | null }>(db, end).get(after)!;
    if (last !== null) statement(db, remove).run(after, last, device);
    return last;
  };
}

/** Before their events: SQLite would look through all receipts of the device for each of these. */
function receipts(db: Database, device: string): number | null {
  const remove = `DELETE FROM event_commit_receipts WHERE device = :device AND source_key IN (
    SELECT source_key FROM event_commit_receipts WHERE device = :device ORDER BY source_key LIMIT 500)`;
  return statement(db, remove).run({ device }).changes > 0 ? 0 : null;
}
