import type { HostAnswer } from '../hosted/transport.js';

/** An entry in the log of a conversation. */
export interface LogEntry {
  type: string;
  data?: any;
}

/** Whether a message was ever in the conversation, however its log reads. */
export const isInLog = (events: readonly LogEntry[], id: string): boolean =>
  events.some(({ type, data }) =>
    type === 'agent/inbox/spliced'
      ? (data?.inserted ?? []).some((message: { id: string }) => message.id === id)
      : type === 'user/message' && data?.id === id,
  );

/** What became of a message: it waits in an inbox until a turn takes it, and is done when that turn is. */
export function deepSeekDelivery(events: readonly LogEntry[], id: string): HostAnswer {
  const inboxes = new Map<string, string[]>([
    ['next-turn', []],
    ['next-step', []],
  ]);
  let current: unknown;
  let target: unknown;
  let left: unknown;
  let outcome: string | undefined;
  for (const { type, data } of events) {
    if (type === 'agent/inbox/spliced') {
      const { start, removedCount = 0, inserted = [] } = data;
      const added = (inserted as { id: string }[]).map((message) => message.id);
      if (
        inboxes
          .get(data.target)
          ?.splice(start, removedCount, ...added)
          .includes(id)
      )
        left = current;
    } else if (type === 'turn/start') {
      current = data.turn;
    } else if (type === 'user/message' && data.id === id) {
      if (target !== undefined || current === undefined) return { status: 'unknown' };
      target = current;
    } else if (type === 'turn/end') {
      if (target !== undefined && data.turn === target) outcome = data.reason.kind;
      current = undefined;
    }
  }
  if (outcome === 'completed') return { status: 'ok' };
  if (outcome !== undefined) return { status: 'error', error: 'runtime_execution_failed' };
  const waits = [...inboxes.values()].some((messages) => messages.includes(id));
  const runs = current !== undefined && (current === target || current === left);
  return { status: waits || runs ? 'pending' : 'unknown' };
}
