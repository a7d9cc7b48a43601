import { randomUUID } from 'node:crypto';
import { createPace } from '../../host/pace.js';
import { completeClear, hideEvents, raiseRevision, underWay, type ClearJob } from './clear-step.js';
import { deleteHistory } from './clear-thread.js';
import { storeJob } from './coordination.js';
import { domainDB } from './domain-db.js';
import { withDomainStorage, type GateContext, type GateOptions } from './gate.js';
import { transaction } from './sqlite.js';

/**
 * Removes the device's stored events for good, while everything else goes on.
 * A crash leaves a job that the next entry finishes.
 */
export async function clearStoredHistory(
  statePath: string,
  device: string,
  { onProgress }: Pick<GateOptions, 'onProgress'> = {},
): Promise<void> {
  const job = withDomainStorage(statePath, (context) => plan(context, device));
  underWay.add(job.id);
  try {
    onProgress?.({ phase: 'planned' });
    await hideInSlices(statePath, device);
    await deleteHistory(statePath, device);
    onProgress?.({ phase: 'events_cleared' });
    withDomainStorage(statePath, ({ control }) => {
      for (const domain of ['relations', 'events'] as const) {
        domainDB(statePath, domain, (db) => raiseRevision(db, device));
      }
      completeClear(control, job);
    });
  } finally {
    underWay.delete(job.id);
  }
}

function plan({ control, namespace_id }: GateContext, device: string): ClearJob {
  const job: ClearJob = {
    id: `clear-history:${randomUUID()}`,
    kind: 'clear_history',
    namespace_id,
    device,
    phase: 'planned',
    started_at_ms: Date.now(),
  };
  storeJob(control, job);
  return job;
}

async function hideInSlices(statePath: string, device: string): Promise<void> {
  const pace = createPace();
  for (let after: string | null = ''; after !== null;) {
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
