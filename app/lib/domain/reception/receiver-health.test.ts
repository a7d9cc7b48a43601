/*
 * Feeds lines to a health model with a clock of its own and compares the resulting snapshots, then
 * checks the functions that classify failures and space out retries. The order of lines matters
 * within a test, since open failures and the switch to the service's own reports carry over from
 * one step to the next.
 */
import { expect, test } from 'vitest';
import { Failure } from '../../contracts/failure.js';
import {
  createReceiverHealth,
  shouldPauseReceiverFailure,
  startServiceError,
  type ReceiverLine,
} from './receiver-health.js';
import { receptionRetryDelay, retryablePushError } from './reception-state.js';

function model() {
  let time = 0;
  // Each line reads the clock once and so moves it by a second; the first one is at 00:00:01.
  const health = createReceiverHealth(() => (time += 1000));
  const service = (line: ReceiverLine) => health.observe({ module: 'service', ...line });
  return { ...health, service, state: () => health.snapshot().service };
}

test('a failure stays open until its own stage and task succeed', () => {
  const { service, state } = model();
  service({ error: 'service_timeout', stage: 'receive' });
  // The same stage and task make the same key, so the count rises to 2 while retryStartedAt keeps
  // the time of the first failure.
  service({ error: 'service_timeout', stage: 'receive' });
  expect(state()).toMatchObject({ state: 'reconnecting', retryAttempt: 2, retryStartedAt: '1970-01-01T00:00:01.000Z' });
  expect(service({ status: 'healthy', stage: 'receive' })).toBe(true);
  expect(state()).toMatchObject({ state: 'healthy', error: '', retryAttempt: 0, lastReceiveAt: expect.any(String) });
  // Only the times differ now, and observe leaves those out of its comparison.
  expect(service({ status: 'healthy', stage: 'receive' })).toBe(false);

  service({ error: 'service_timeout', stage: 'start', task_id: 'a' });
  // A 404 isn't retryable, so the state is error rather than reconnecting, and as the latest
  // failure it hides the open one of task a.
  service({ error: 'server_http_404', stage: 'renew', task_id: 'b' });
  expect(state()).toMatchObject({ state: 'error', error: 'server_http_404' });
  // Once renew:b is closed, start:a is the last failure left and is laid over the healthy state.
  service({ status: 'healthy', stage: 'renew', task_id: 'b' });
  expect(state()).toMatchObject({ state: 'reconnecting', taskID: 'a', error: 'service_timeout' });
  // A receipt has a key of its own, yet it also closes the start of the same task if that was
  // still being retried.
  service({ status: 'healthy', stage: 'receipt', task_id: 'a' });
  expect(state().state).toBe('healthy');

  service({ error: 'server_http_404', stage: 'start', task_id: 'c' });
  // Here the start failed with an error that isn't retried, so the receipt leaves it open.
  service({ status: 'healthy', stage: 'receipt', task_id: 'c' });
  expect(state()).toMatchObject({ state: 'error', error: 'server_http_404' });
});

test('agents speak for the service until it speaks for itself', () => {
  const { observe, service, state, snapshot } = model();
  observe({ module: 'openclaw', status: 'healthy' });
  expect(state()).toMatchObject({ state: 'healthy', lastReceiveAt: expect.any(String) });
  // The first line of the service itself clears what agents had reported and makes the model
  // explicit. From then on a healthy agent only clears its own channel, and its errors about the
  // service are ignored.
  service({ error: 'service_timeout' });
  observe({ module: 'openclaw', status: 'healthy' });
  expect(observe({ module: 'codex', error: 'service_dns_failed' })).toBe(false);
  expect(state()).toMatchObject({ state: 'reconnecting', error: 'service_timeout' });

  observe({ module: 'codex', error: 'Not a code' });
  expect(observe({ module: 'codex', error: 'runtime_gone' })).toBe(true);
  expect(snapshot().channels).toMatchObject({ codex: { error: 'runtime_gone' } });
  observe({ module: 'codex', status: 'healthy' });
  expect(snapshot().channels).toEqual({});
});

test.each([
  [new Failure('anything', { status: 502 }), 'server_http_502'],
  [new Failure('server_http_404', { status: 404 }), 'server_http_404'],
  [new Failure('response_too_large'), 'service_response_invalid'],
  [new DOMException('late', 'TimeoutError'), 'service_timeout'],
  [new TypeError('fetch failed'), 'service_network_unavailable'],
  [new TypeError('terminated'), 'service_network_unavailable'],
  [new Failure('device_disabled', { status: 409 }), ''],
])('a start that fails with "%s" says "%s" about the service', (error, reason) => {
  // A retryable status goes before the message, hence server_http_502 for "anything". A 409 isn't
  // retryable and its message matches nothing, so the start says nothing about the service.
  expect(startServiceError(error)).toBe(reason);
});

test('what passes by itself is tried again, ever more rarely; the rest pauses', () => {
  expect(shouldPauseReceiverFailure({ module: 'service', error: 'server_http_404' })).toBe(true);
  expect(shouldPauseReceiverFailure({ module: 'service', error: 'server_http_503' })).toBe(false);
  // An agent's own error is not about the service and therefore never pauses receiving.
  expect(shouldPauseReceiverFailure({ module: 'codex', error: 'runtime_gone' })).toBe(false);
  const passing = ['push_disconnected', 'push_closed_1006', 'push_http_503', 'service_timeout', '', 'push_http_403'];
  expect(passing.map(retryablePushError)).toEqual([true, true, true, true, false, false]);
  // A random of 0 takes away the spread. Attempt 6 gives 1000 × 2^5 = 32,000; attempt 7 would give
  // 64,000 and is cut to 60,000.
  expect([1, 2, 6, 7, 50].map((attempt) => receptionRetryDelay(attempt, () => 0))).toEqual([
    1000, 2000, 32_000, 60_000, 60_000,
  ]);
});
