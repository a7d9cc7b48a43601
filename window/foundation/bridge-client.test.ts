/*
 * Checks the client against a fake bridge: which change hints reach the listeners, how failing
 * listeners and subscriptions are handled, and how requests are passed on. The fake holds a single
 * listener and forgets it on release, so hints sent without a subscription go nowhere.
 */
import { expect, test, vi } from 'vitest';
import { createBridgeClient } from './bridge-client.js';

function bridge() {
  let deliver: ((change: any) => void) | undefined;
  const onChanged = vi.fn((listener: (change: any) => void) => {
    deliver = listener;
    return () => void (deliver = undefined);
  });
  const client = createBridgeClient({ onChanged });
  client.setScope('mine');
  const hint = (streamId: string, sequence: unknown, more: object = {}) =>
    deliver?.({ version: 1, type: 'events.changed', scope: 'mine', streamId, sequence, ...more });
  return { client, hint, onChanged };
}

test('delivers each valid hint of this scope once and in order, and only from the newest stream', () => {
  const { client, hint } = bridge();
  const heard: string[] = [];
  client.onChanged(({ streamId, sequence, type }) => void heard.push(`${streamId}${sequence} ${type.split('.')[0]}`));

  hint('a', 2);
  hint('a', 2);
  hint('a', 1);
  // Sequences are counted for each type, so 1 is news here although events stand at 2.
  hint('a', 1, { type: 'usage.changed' });
  hint('a', 9, { scope: 'theirs' });
  hint('a', 3, { scope: 'theirs', type: 'authorization.changed' });
  hint('b', 1);
  // Stream `b` has replaced `a`, which no high number brings back.
  hint('a', 500);
  // These carry sequence 7. Had a wrong one been counted for the events of this scope, the valid 2
  // at the end would be dropped as old.
  for (const wrong of [{ version: 2 }, { type: 'constructor' }, { entityId: null }, { scope: 'x'.repeat(1001) }]) {
    hint('b', 7, wrong);
  }
  hint('b', 1.5);
  hint('b', 2);

  expect(heard).toEqual(['a2 events', 'a1 usage', 'a3 authorization', 'b1 events', 'b2 events']);
});

test('hears nothing but authorization before it has a scope', () => {
  const { client, hint } = bridge();
  client.setScope(undefined);
  const listener = vi.fn();
  client.onChanged(listener);
  hint('a', 1);
  hint('a', 1, { type: 'authorization.changed' });
  expect(listener).toHaveBeenCalledTimes(1);
});

test('one failing listener keeps nothing from the others, and the last one out ends the subscription', () => {
  const { client, hint, onChanged } = bridge();
  const listener = vi.fn();
  const removals = [
    client.onChanged(() => {
      // Fails at once, the next listener only after its promise settles; neither may stop the
      // third.
      throw new Error('now');
    }),
    client.onChanged(async () => Promise.reject(new Error('later'))),
    client.onChanged(listener),
  ];
  hint('a', 1);
  expect(listener).toHaveBeenCalledTimes(1);

  for (const remove of removals) remove();
  hint('a', 2);
  client.onChanged(listener);
  // The client remembers sequences across subscriptions: 1 was heard before and is dropped, 3 is
  // news.
  hint('a', 1);
  hint('a', 3);
  expect(onChanged).toHaveBeenCalledTimes(2);
  expect(listener).toHaveBeenCalledTimes(2);
});

test('passes requests through, and works without a bridge', async () => {
  const calls = {
    version: 7,
    // Reads `this`, so it returns 7 only if the client has bound it to the bridge.
    async copy(this: { version: number }, text: string) {
      return { ok: true as const, text, version: this.version };
    },
  };
  const client = createBridgeClient(calls);
  expect(await client.copy('a')).toEqual({ ok: true, text: 'a', version: 7 });
  expect('version' in client).toBe(false);

  const alone = createBridgeClient(undefined);
  expect(alone.hasChangeNotifications).toBe(false);
  alone.onChanged(() => {})();
});
