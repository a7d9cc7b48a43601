import { existsSync, readdirSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import { Failure } from '../../app/lib/contracts/failure.js';
import type { ReceivedTask } from '../../app/lib/domain/events/event-normalization.js';
import { pick } from '../../app/lib/domain/facts.js';
import { historyFolder, readIfThere, readJournalFile } from '../../app/lib/host/events/journal-files.js';
import { statement } from '../../app/lib/repositories/storage/sqlite.js';
import type { Assignment } from '../configuration.js';
import { placeOf } from '../delivery/intake.js';
import type { Batch, Target, TaskResult } from './records.js';

/** What an earlier store told the desktop. Without it, what was under way would come to its agent again. */
export function restore(db: Database, { statePath, partition }: Pick<Assignment, 'statePath' | 'partition'>): void {
  const batches = new Map<string, Batch['state']>();
  for (const { task, at } of told(historyFolder(statePath, partition))) {
    const { id, payload, batch_id = '', received_at = 0, result } = task;
    const target = task.resolved_target && (pick(task.resolved_target, targetFacts) as Target);
    const place = batch_id ? placeOf(payload, () => target ?? null) : null;
    if (place && !batches.has(batch_id)) {
      const { binding_id, artifact, discussion, conversation, size } = place;
      // With a beginning nothing more joins it: its agent may know of it.
      const insert = `INSERT INTO batch (id, binding_id, artifact, discussion, conversation, target, state, size, first_at, last_at, started_at)
        VALUES (?, ?, ?, ?, ?, ?, 'closed', ?, ?, ?, ?)`;
      const times = [received_at, received_at, result?.started_at ?? received_at].map((seconds) => seconds * 1000);
      const goal = target && JSON.stringify(target);
      statement(db, insert).run(batch_id, binding_id, artifact, discussion, conversation, goal, size, ...times);
    }
    if (place) batches.set(batch_id, further(batches.get(batch_id), stateAfter(result as TaskResult | undefined)));
    const insert =
      'INSERT INTO task (id, received_at, payload, batch_id, result, observed_at) VALUES (?, ?, ?, ?, ?, ?)';
    const texts = [JSON.stringify(payload), place && batch_id, result && JSON.stringify(result)];
    statement(db, insert).run(id, received_at, ...texts, at);
  }
  for (const [id, state] of batches) statement(db, 'UPDATE batch SET state = ? WHERE id = ?').run(state, id);

  for (const [name, value] of Object.entries(linksIn(statePath))) {
    statement(db, 'INSERT INTO link VALUES (?, ?)').run(name, JSON.stringify(value));
  }
}

function linksIn(statePath: string): Record<string, unknown> {
  try {
    return (readIfThere(statePath) as { links?: Record<string, unknown> } | null)?.links ?? {};
  } catch (error) {
    if (!(error instanceof Failure)) throw error;
    return {};
  }
}

const targetFacts = ['session_id', 'agent_id', 'work_context'] as const;

function* told(folder: string): Iterable<{ task: ReceivedTask; at: number }> {
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    if (!name.endsWith('.json')) continue;
    try {
      const { info, value } = readJournalFile(`${folder}/${name}`);
      yield { task: value as ReceivedTask, at: Number(info.mtimeMs) + 1 };
    } catch (error) {
      if (!(error instanceof Failure)) throw error;
    }
  }
}

function stateAfter(result?: TaskResult): Batch['state'] {
  if (!result) return 'queued';
  if (result.action === 'observing') return 'running';
  return result.action === 'uncertain' ? 'uncertain' : 'closed';
}

/** An agent's own replies are settled before the rest of their batch. */
const order: Batch['state'][] = ['closed', 'queued', 'running', 'uncertain'];
const further = (one: Batch['state'] = 'closed', other: Batch['state']) =>
  order.indexOf(one) > order.indexOf(other) ? one : other;
