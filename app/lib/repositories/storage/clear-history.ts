import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { applyClear, type ClearJob } from './clear-step.js';
import { storeJob } from './coordination.js';
import { domainFile } from './files.js';
import { withDomainStorage, type Progress } from './gate.js';
import { openDomainFile, transaction } from './sqlite.js';

/** Removes the device's stored events for good. A crash leaves a job that the next entry finishes. */
export function clearStoredHistory(
  statePath: string,
  device: string,
  { onProgress }: { onProgress?: (progress: Progress) => void } = {},
): void {
  withDomainStorage(statePath, ({ statePath: path, control, namespace_id }) => {
    const open: Database[] = [];
    try {
      const events = openDomainFile(domainFile(path, 'events'));
      open.push(events);
      const relations = openDomainFile(domainFile(path, 'relations'));
      open.push(relations);
      const job: ClearJob = {
        id: `clear-history:${randomUUID()}`,
        kind: 'clear_history',
        namespace_id,
        device,
        phase: 'planned',
        started_at_ms: Date.now(),
      };
      transaction(control, () => {
        const hide = control.prepare('INSERT INTO hidden_events VALUES (?, ?) ON CONFLICT DO NOTHING');
        const ids = events.prepare<[string], string>('SELECT id FROM events WHERE device = ?').pluck();
        for (const id of ids.iterate(device)) hide.run(device, id);
        storeJob(control, job);
      });
      onProgress?.({ phase: 'planned' });
      applyClear(control, job, { events, relations }, onProgress);
    } finally {
      for (const db of open) db.close();
    }
  });
}
