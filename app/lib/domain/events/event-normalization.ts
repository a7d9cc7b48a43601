/*
 * Turns a task as the Bridge saved it into an event with exactly one delivery target. The frame of
 * the task is checked first; then `eventPresentation` reads the platform's message, `targetOf`
 * works out the delivery, and `eventOf` joins both with the payload's own members. Members are
 * picked by name, so whatever else the payload holds is left behind. A `Failure` keeps its code,
 * and other errors count as an unsupported source.
 */
import { Failure } from '../../contracts/failure.js';
import {
  itemSchema,
  targetStatuses,
  type DeliveryTarget,
  type EventBody,
  type EventItem,
  type TargetStatus,
  type WorkContext,
} from '../../data-contracts/index.js';
import { artifact, safeURL } from '../artifacts/artifact-identity.js';
import { beginning, hash, pick, seconds, str } from '../facts.js';
import { eventPresentation, recordedEventTitle } from './event-presentation.js';

/** A piece of feedback that the Bridge received, with what became of it. Nothing in it is checked yet. */
export interface ReceivedTask {
  version: 1;
  id: string;
  payload: Record<string, any>;
  result?: Record<string, any>;
  /**
   * Absent means that the payload's own destination counts. `null` is not the same: it is refused.
   */
  resolved_target?: Record<string, any>;
  batch_id?: string;
  /**
   * In seconds, while the event has milliseconds.
   */
  received_at?: number;
}

/** One event with the task's one destination. Tasks about the same platform event share its id. */
export function normalizeDomainEvent(saved: unknown, observedAt: number): EventBody {
  if (!isReceivedTask(saved)) throw new Failure('domain_source_unsupported');
  try {
    return eventOf(saved, Math.trunc(observedAt));
  } catch (error) {
    // A code such as `artifact_identity_invalid:native_id` names the exact trouble and must not be
    // replaced by the general one.
    if (error instanceof Failure) throw error;
    // Some member has a shape that nobody writes: that is the source's fault, not ours.
    throw new Failure('domain_source_unsupported', { cause: error });
  }
}

/**
 * `value ?? {}` lets null and undefined fail the version check instead of throwing outside the
 * `try`.
 */
function isReceivedTask(value: unknown): value is ReceivedTask {
  const task = (value ?? {}) as Partial<ReceivedTask>;
  return task.version === 1 && str(task.id) !== '' && typeof task.payload === 'object' && task.payload !== null;
}

function eventOf(task: ReceivedTask, observedAt: number): EventBody {
  const { payload } = task;
  const id = str(task.id);
  const presentation = eventPresentation(payload);
  const notification = payload.notification ?? {};
  // Only a falsy object counts as absent; anything else has to pass `artifact`, which throws on a
  // bad identity.
  const object = payload.object
    ? { ...artifact(payload.object), externalId: payload.object.externalId as string }
    : undefined;
  const fromFeishu = str(payload.repo).startsWith('feishu/');
  // The artifact's provider comes first, then the one the payload names. A repo such as
  // `feishu/docs` gives `feishu`, and what is left counts as GitHub.
  const provider = object?.provider ?? (payload.provider || (fromFeishu ? 'feishu' : 'github'));
  // Decides the event's identity. Tasks with the same value, provider and instance hash to one id;
  // when it is empty, `['dispatch', id]` takes its place and the task gets an event of its own.
  // Changing what goes into the hash would give stored events a new id.
  const source_event_id = str(payload.source_event_id);
  const target = targetOf(task, observedAt);
  // With items the title comes from the presentation; without them the payload's title is
  // preferred.
  const items = presentation.event_items ?? [];
  const number = payload.pr_number || notification.number;
  const event: EventBody = {
    id: `event:v1:${hash([provider, object?.instance ?? '', source_event_id || ['dispatch', id]])}`,
    provider,
    ...(object && { object }),
    source_event_id,
    identity_kind: source_event_id ? 'source_event' : 'dispatch',
    aliases: [id],
    title: str(items.length > 0 ? presentation.title : payload.title || presentation.title),
    text: readable(presentation.text),
    actor: str(payload.actor || presentation.actor),
    event_items: items.map(normalizeItem),
    event_kind: str(payload.event_kind || presentation.kind),
    action: str(payload.action || presentation.action),
    source_url: safeURL(payload.source_url || presentation.source_url || object?.url),
    repo: str(payload.repo || notification.repo),
    ...(number && { pr_number: str(number) }),
    created_at: seconds(payload.created_at || payload.updated_at),
    received_at: seconds(task.received_at),
    updated_at: target.updated_at,
    observed_at: observedAt,
    targets: [target],
    ...(task.batch_id && { batch_id: task.batch_id }),
    source: { module: 'received_events', id },
    content_status: presentation.text ? 'captured_external_feedback' : 'reference_only',
    capture_origin: 'recovery_snapshot',
  };
  // The stored title can depend on the delivery, so it is worked out once the targets are in
  // place. A confirmed self reply in Notion, for example, becomes Notion · 交办完成.
  return { ...event, title: recordedEventTitle(event) };
}

/**
 * Taken from the schema, so a member added there is kept without a change here.
 */
const itemMembers = Object.keys(itemSchema.properties!) as (keyof EventItem)[];

/**
 * `line` passes through as it is, while the others become strings: `comment_id: 7` is stored as
 * `'7'`. Text is shortened as well.
 */
function normalizeItem(item: object): EventItem {
  const members = Object.entries(pick(item, itemMembers));
  const normalize = (name: string, value: unknown) => (name === 'text' ? readable(value) : str(value));
  return Object.fromEntries(members.map(([name, value]) => [name, name === 'line' ? value : normalize(name, value)]));
}

/** More of a comment nobody reads here, and each copy costs time. The agent gets all of it. */
const longestText = 100_000;

/**
 * One unit of the limit is left for the ellipsis, so a shortened text does not exceed it either.
 */
function readable(value: unknown): string {
  const text = str(value);
  return text.length <= longestText ? text : `${beginning(text, longestText - 1)}…`;
}

/**
 * Only these members of a work context are kept; a token beside them does not get into the event.
 */
const contextKeys = ['runtime', 'host', 'instanceId', 'profile', 'conversationRef', 'sessionRef'] as const;
const resultFacts = ['skip_reason', 'exit_code', 'duration_ms', 'failure_cause'] as const;

/**
 * The prefix `feishu-` of the id is the only sign of a notification; other tasks count as work for
 * the agent. `destinationOf` may throw, and then the whole event fails.
 */
function targetOf(task: ReceivedTask, observedAt: number): DeliveryTarget {
  const { payload, result, batch_id } = task;
  const id = str(task.id);
  const notification = id.startsWith('feishu-');
  // While a run is observed, `result.error` tells what it waits for. It goes to `wait_reason`, and
  // `last_error` stays empty.
  const observing = result?.action === 'observing';
  const { session_id, agent_id, work_context } = destinationOf(task);
  const status = statusOf(task, notification);
  const last_error = observing ? '' : str(result?.error || payload.last_error);
  // The same error is stored under a clearer code if an uncertain run belongs to `claude-code`;
  // for `codex` it stays `runtime_waiting_user`.
  const waitsForPermission =
    last_error === 'runtime_waiting_user' && status === 'uncertain' && work_context?.runtime === 'claude-code';
  // A status outside the known list is stored as `unknown`, with the source's word beside it:
  // `queued` becomes `source_status: 'queued'`.
  return {
    id,
    target_kind: notification ? 'notification' : 'agent',
    target_type: notification ? 'feishu' : 'openclaw',
    ...(isTargetStatus(status) ? { status } : { status: 'unknown', source_status: str(status) }),
    target: { session_id, agent_id },
    target_session_id: session_id,
    relationship: {
      binding_id: str(payload.binding_id),
      ...(work_context && { work_context: pick(work_context, contextKeys) as WorkContext }),
    },
    ...(batch_id && { batch_id }),
    created_at: seconds(payload.created_at || payload.updated_at),
    received_at: seconds(task.received_at),
    updated_at: seconds(result?.updated || payload.updated_at || task.received_at),
    last_error: waitsForPermission ? 'claude_background_permission_required' : last_error,
    // A clock that was set back has left negative durations.
    ...pick(result?.duration_ms < 0 ? { ...result, duration_ms: undefined } : result, resultFacts),
    ...(observing && result.error && { wait_reason: str(result.error) }),
    ...(Array.isArray(result?.permission_tools) && {
      permission_tools: result.permission_tools.filter((tool) => typeof tool === 'string'),
    }),
    execution_started_at: seconds(payload.execution_started_at || result?.started_at),
    observed_at: observedAt,
  };
}

const isTargetStatus = (status: unknown): status is TargetStatus =>
  (targetStatuses as readonly unknown[]).includes(status);

/**
 * Without a result the payload's status counts, where `received` and an empty one both mean
 * `pending`. With a result its action decides and the payload's status is ignored. The value may
 * be any word; `targetOf` checks it against the list.
 */
function statusOf({ payload, result }: ReceivedTask, notification: boolean): unknown {
  if (!result) return payload.status === 'received' ? 'pending' : payload.status || 'pending';
  switch (result.action) {
    case 'ack':
      // Comes before `record_only`, so an acknowledged notification is `sent` whatever else the
      // result says.
      if (notification) return 'sent';
      return result.record_only ? 'skipped' : 'done';
    case 'fail':
      return 'failed';
    case 'observing':
      return 'running';
    default:
      return result.action;
  }
}

interface Destination {
  session_id: string;
  agent_id: string;
  work_context?: Record<string, unknown> | null;
}

/** Where the task goes: what the Bridge resolved, as far as that is about this very task. */
function destinationOf({ id, payload, resolved_target: resolved }: ReceivedTask): Destination {
  // Without a resolution the payload's session and agent are used as they are, and either may be
  // an empty string.
  if (resolved === undefined) {
    const { target_session_id, target_agent_id, work_context } = payload;
    return { session_id: str(target_session_id), agent_id: str(target_agent_id), work_context };
  }
  // `null` becomes an empty object, so it fails the checks below with their code and not with a
  // TypeError.
  const { version, task_id, binding_id, object_id, work_context } = resolved ?? {};
  const session_id = str(resolved?.session_id);
  const agent_id = str(resolved?.agent_id);
  // The resolution must name this task, its binding and its artifact, and give both session and
  // agent. `binding_id` and `object_id` are also tested alone, because two missing values would be
  // equal. A missing `work_context` is fine, an array is not.
  const valid =
    version === 1 &&
    task_id === id &&
    payload.binding_version === 1 &&
    binding_id &&
    binding_id === payload.binding_id &&
    object_id &&
    object_id === payload.object?.externalId &&
    session_id &&
    agent_id &&
    typeof (work_context ?? {}) === 'object' &&
    !Array.isArray(work_context);
  // There is no way back to the payload's destination: a resolution that does not fit stops the
  // event.
  if (!valid) throw new Failure('domain_source_invalid_resolved_target');
  return { session_id, agent_id, work_context };
}
