import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { canonicalText } from '../../domain/facts.js';
import { createSerialQueue, type SerialQueue } from '../../domain/serial-queue.js';
import { createPace } from '../../host/pace.js';
import { deleteHistory } from './clear-thread.js';
import { storeJob, type Job } from './coordination.js';
import { domainDB } from './domain-db.js';
import type { GateOptions } from './gate-context.js';
import { withDomainStorage } from './gate.js';
import { statement, transaction } from './sqlite.js';

interface ClearJob extends Job {
  kind: 'clear_history';
  namespace_id: string;
  device: string;
  started_at_ms: number;
  completed_at_ms?: number;
}

type Progress = Pick<GateOptions, 'onProgress'>;

const clearings = new Map<string, SerialQueue>();

/** One at a time for each account: a second one would also clear what is stored as soon as the first is through. */
function inTurn(statePath: string, clear: () => Promise<void>): Promise<void> {
  const queue = clearings.get(statePath) ?? createSerialQueue();
  clearings.set(statePath, queue);
  return queue.add(clear);
}

/**
 * Removes the device's stored events for good, while everything else goes on.
 * What a full disk or a crash has stopped is left to `finishClearings`.
 */
export async function clearStoredHistory(statePath: string, device: string, progress?: Progress): Promise<void> {
  const job = withDomainStorage(statePath, ({ control, namespace_id }) => {
    const id = `clear-history:${randomUUID()}`;
    const started_at_ms = Date.now();
    const planned: ClearJob = { id, kind: 'clear_history', phase: 'planned', namespace_id, device, started_at_ms };
    storeJob(control, planned);
    return planned;
  });
  await inTurn(statePath, () => carryOut(statePath, job, progress));
}

/** To be called before anything new is stored: it would be cleared as well. */
export const finishClearings = (statePath: string): Promise<void> =>
  inTurn(statePath, async () => {
    for (const job of unfinishedClearings(statePath)) await carryOut(statePath, job);
  });

export const unfinishedClearings = (statePath: string): ClearJob[] =>
  withDomainStorage(statePath, ({ control }) => {
    const open = `SELECT payload FROM operations WHERE json_extract(payload, '$.kind') = 'clear_history'
      AND json_extract(payload, '$.phase') IS NOT 'complete' ORDER BY rowid`;
    const texts = statement<[], string>(control, open).pluck().all();
    return texts.map((text) => JSON.parse(text) as ClearJob);
  });

async function carryOut(statePath: string, job: ClearJob, { onProgress }: Progress = {}): Promise<void> {
  const { device } = job;
  onProgress?.({ phase: 'planned' });
  await hideInSlices(statePath, device);
  await deleteHistory(statePath, device);
  onProgress?.({ phase: 'events_cleared' });
  withDomainStorage(statePath, ({ control }) => {
    for (const domain of ['relations', 'events'] as const) {
      domainDB(statePath, domain, (db) => raiseRevision(db, device));
    }
    storeJob(control, { ...job, phase: 'complete', completed_at_ms: Date.now() } as ClearJob);
  });
}

async function hideInSlices(statePath: string, device: string): Promise<void> {
  // Writing a slice to the disk takes longer than filling it.
  const pace = createPace(5);
  for (let after: string | null = ''; after !== null;) {
    await pace.rest();
    withDomainStorage(statePath, ({ control }) =>
      domainDB(statePath, 'events', (db) =>
        transaction(control, () => {
          do after = hideEvents(control, db, device, after!);
          while (after !== null && !pace.due);
        }),
      ),
    );
  }
}

/**
 * Hidden events never come back. Gives the last one; null at the end.
 * In the order of their ids: each commit then writes a few pages at the index's end, not hundreds all over it.
 */
function hideEvents(control: Database, events: Database, device: string, after: string): string | null {
  const next = 'SELECT id FROM events WHERE device = ? AND id > ? ORDER BY id LIMIT 100';
  const hide = statement(control, 'INSERT INTO hidden_events VALUES (?, ?) ON CONFLICT DO NOTHING');
  let last: string | null = null;
  for (const { id } of statement<unknown[], { id: string }>(events, next).iterate(device, after)) {
    hide.run(device, id);
    last = id;
  }
  return last;
}

function raiseRevision(db: Database, device: string): void {
  const stored = db.prepare<[string], string>(`SELECT payload FROM metadata WHERE device = ? AND id = 'state'`).pluck();
  const text = stored.get(device);
  const state = text === undefined ? { id: 'state', schema_version: 2, revision: 0 } : JSON.parse(text);
  const next = { ...state, revision: state.revision + 1, observed_at: Date.now() };
  const replace = `INSERT INTO metadata VALUES (?, 'state', ?)
    ON CONFLICT (device, id) DO UPDATE SET payload = excluded.payload`;
  db.prepare(replace).run(device, canonicalText(next));
}
