import type { Database } from 'better-sqlite3';
import { Failure } from '../../contracts/failure.js';
import { canonicalText } from '../../domain/facts.js';
import { storeJob, type Job } from './coordination.js';
import type { Progress } from './gate.js';
import { statement, transaction } from './sqlite.js';

export interface ClearJob extends Job {
  kind: 'clear_history';
  phase: 'planned' | 'relations_cleared' | 'complete';
  namespace_id: string;
  device: string;
  started_at_ms: number;
  completed_at_ms?: number;
}

/** The clearings that this process is doing: its other entries leave them alone. */
export const underWay = new Set<string>();

/** Carries a clearing on from its stored phase to its end. */
export function applyClear(
  control: Database,
  job: ClearJob,
  { events, relations }: { events: Database; relations: Database },
  onProgress?: (progress: Progress) => void,
): void {
  const { device } = job;
  transaction(control, () => hideEvents(control, events, device));
  if (job.phase === 'planned') {
    transaction(relations, () => {
      relations.prepare('DELETE FROM timeline_entries WHERE device = ? AND event_id IS NOT NULL').run(device);
      raiseRevision(relations, device);
    });
    onProgress?.({ phase: 'relations_cleared' });
    job = { ...job, phase: 'relations_cleared' };
    storeJob(control, job);
  }
  transaction(events, () => {
    // SQLite would look through all receipts of the device for each event.
    events.prepare('DELETE FROM event_commit_receipts WHERE device = ?').run(device);
    events.prepare('DELETE FROM events WHERE device = ?').run(device);
    raiseRevision(events, device);
  });
  onProgress?.({ phase: 'events_cleared' });
  const left = relations.prepare('SELECT 1 FROM timeline_entries WHERE device = ? AND event_id IS NOT NULL LIMIT 1');
  if (left.get(device)) throw new Failure('domain_reference_missing');
  completeClear(control, job);
}

export function completeClear(control: Database, job: ClearJob): void {
  storeJob(control, { ...job, phase: 'complete', completed_at_ms: Date.now() } as ClearJob);
}

/**
 * Hidden events never come back. Gives the last one; null at the end.
 * In the order of their ids: each commit then writes a few pages at the index's end, not hundreds all over it.
 */
export function hideEvents(control: Database, events: Database, device: string, after = '', count = -1): string | null {
  const next = 'SELECT id FROM events WHERE device = ? AND id > ? ORDER BY id LIMIT ?';
  const hide = statement(control, 'INSERT INTO hidden_events VALUES (?, ?) ON CONFLICT DO NOTHING');
  let last: string | null = null;
  for (const { id } of statement<unknown[], { id: string }>(events, next).iterate(device, after, count)) {
    hide.run(device, id);
    last = id;
  }
  return last;
}

export function raiseRevision(db: Database, device: string): void {
  const stored = db.prepare<[string], string>(`SELECT payload FROM metadata WHERE device = ? AND id = 'state'`).pluck();
  const text = stored.get(device);
  const state = text === undefined ? { id: 'state', schema_version: 2, revision: 0 } : JSON.parse(text);
  const next = { ...state, revision: state.revision + 1, observed_at: Date.now() };
  const replace = `INSERT INTO metadata VALUES (?, 'state', ?)
    ON CONFLICT (device, id) DO UPDATE SET payload = excluded.payload`;
  db.prepare(replace).run(device, canonicalText(next));
}
