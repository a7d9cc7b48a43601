import { expect, test } from 'vitest';
import { deepSeekDelivery, isInLog, type LogEntry } from './delivery.js';

const queued = (target = 'next-turn'): LogEntry => ({
  type: 'agent/inbox/spliced',
  data: { target, start: 0, inserted: [{ id: 'm' }] },
});
const taken: LogEntry = { type: 'agent/inbox/spliced', data: { target: 'next-turn', start: 0, removedCount: 1 } };
const start = (turn: number): LogEntry => ({ type: 'turn/start', data: { turn } });
const message: LogEntry = { type: 'user/message', data: { id: 'm' } };
const end = (turn: number, kind = 'completed'): LogEntry => ({ type: 'turn/end', data: { turn, reason: { kind } } });

test.each<[string, string, LogEntry[]]>([
  ['never seen', 'unknown', [start(1), end(1)]],
  ['waiting for a turn', 'pending', [start(1), queued(), end(1)]],
  ['waiting for a step', 'pending', [start(1), queued('next-step')]],
  ['taken by the turn that runs', 'pending', [start(1), queued(), taken]],
  ['taken, before its turn', 'unknown', [queued(), taken]],
  ['at work', 'pending', [queued(), taken, start(1), message]],
  ['done', 'ok', [queued(), taken, start(1), message, end(1), start(2)]],
  ['interrupted', 'error', [queued(), taken, start(1), message, end(1, 'interrupted')]],
  ['cut off by a crash', 'unknown', [queued(), taken, start(1), message, start(2)]],
  ['there twice', 'unknown', [start(1), message, end(1), start(2), message, end(2)]],
  ['outside of a turn', 'unknown', [message, start(1), end(1)]],
])('a message that is %s counts as %s', (what, status, events) => {
  expect(deepSeekDelivery(events, 'm').status).toBe(status);
  expect(isInLog(events, 'm')).toBe(what !== 'never seen');
});
