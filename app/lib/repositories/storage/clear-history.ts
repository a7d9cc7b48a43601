import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { createPace } from '../../host/pace.js';
import { hideEvents, raiseRevision, underWay, type ClearJob } from './clear-step.js';
import { storeJob } from './coordination.js';
import { domainDB } from './domain-db.js';
import { withDomainStorage, type GateContext, type GateOptions } from './gate.js';
import { keepStoresOpen } from './kept-open.js';
import { deletion, inSlices, receiptDeletion } from './slices.js';
import { transaction } from './sqlite.js';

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
    await hideInSlices(statePath, device);
    const options = { repeated: true, finish: (db: Database) => raiseRevision(db, device) };
    const entries = deletion('timeline_entries', device, 200, 'event_id IS NOT NULL');
    await inSlices(statePath, 'relations', entries, options);
    await inSlices(statePath, 'events', receiptDeletion(device), { repeated: true });
    await inSlices(statePath, 'events', deletion('events', device, 20), options);
  } finally {
    close();
    underWay.delete(job);
  }
  // Every entry finishes such a job. For this one hardly anything is left.
  withDomainStorage(statePath, () => undefined, { onProgress });
}

function plan({ control, namespace_id }: GateContext, device: string): string {
  const job: ClearJob = {
    id: `clear-history:${randomUUID()}`,
    kind: 'clear_history',
    namespace_id,
    device,
    phase: 'planned',
    started_at_ms: Date.now(),
  };
  storeJob(control, job);
  return job.id;
}

async function hideInSlices(statePath: string, device: string): Promise<void> {
  const pace = createPace();
  for (let after: number | null = 0; after !== null;) {
    await pace.rest();
    withDomainStorage(statePath, ({ control }) =>
      domainDB(statePath, 'events', (db) =>
        transaction(control, () => {
          do after = hideEvents(control, db, device, after!, 100);
          while (after !== null && !pace.due);
        }),
      ),
    );
  }
}
