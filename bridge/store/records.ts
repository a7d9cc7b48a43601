import type { WorkContext } from '../../app/lib/data-contracts/index.js';
import type { ReceivedTask } from '../../app/lib/domain/events/event-normalization.js';
import type { Payload } from '../delivery/feedback.js';

/** The conversation that made the artifact. */
export interface Target {
  session_id: string;
  agent_id: string;
  work_context?: WorkContext;
}

export interface Batch {
  /** 64 hexadecimal digits: also the name of manifest and receipt, and what keeps an agent from running twice. */
  id: string;
  binding_id: string;
  artifact: string;
  discussion: string;
  conversation: string;
  target: Target | null;
  /**
   * `starting` is written before the agent hears of the batch, `running` once it surely has. An `uncertain` one holds
   * back what else comes for its artifact.
   */
  state: 'queued' | 'starting' | 'running' | 'uncertain' | 'closed';
  /** An `uncertain` one waits for the user: not empty once they have been told. */
  wait_reason: string;
  /** Milliseconds. */
  first_at: number;
  last_at: number;
  started_at: number | null;
}

export interface TaskResult {
  action: 'ack' | 'fail' | 'uncertain' | 'observing';
  error: string;
  /** Unix seconds, as all times in the journal. */
  updated: number;
  started_at?: number;
  record_only?: true;
  skip_reason?: 'record_only' | 'confirmed_self_reply';
  exit_code?: number;
  duration_ms?: number;
  failure_cause?: string;
  permission_tools?: string[];
}

export interface Task {
  id: string;
  payload: Payload;
  result: TaskResult | null;
}

export interface TaskRow {
  id: string;
  received_at: number;
  payload: string;
  batch_id: string | null;
  result: string | null;
  target?: string | null;
}

export type BatchRow = Omit<Batch, 'target'> & { target: string | null };

/** In SQL. The event is JSON within the payload's JSON; one that was damaged would keep an index from being made. */
export const tellsOfDeletion = String.raw`json_valid(payload) AND instr(payload, '\"deleted\"')`;
export const artifactOfTask = `payload ->> '$.object.externalId'`;

export const taskOf = ({ id, payload, result }: TaskRow): Task => ({
  id,
  payload: JSON.parse(payload) as Payload,
  result: result === null ? null : (JSON.parse(result) as TaskResult),
});

export const batchOf = ({ target, ...row }: BatchRow): Batch => ({
  ...row,
  target: target === null ? null : (JSON.parse(target) as Target),
});

/** The task as the desktop reads it. */
export function journaled(row: TaskRow): ReceivedTask {
  const { id, payload, result } = taskOf(row);
  const target = row.target ? (JSON.parse(row.target) as Target) : undefined;
  const object_id = payload.object?.externalId;
  return {
    version: 1,
    id,
    received_at: row.received_at,
    payload,
    ...(row.batch_id && { batch_id: row.batch_id }),
    ...(result && { result }),
    ...(target && {
      resolved_target: { version: 1, task_id: id, binding_id: payload.binding_id, object_id, ...target },
    }),
  };
}
