/*
 * Puts the plugin callback wrapper in front of the real coordinator, with a clock that moves only
 * by hand. It checks that calls queue and run singly, that a transition refuses them at once, and
 * that a call stuck behind a held lease is refused after a limited wait.
 */
import { expect, it } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import { createOperationCoordinator, desktopOperationPolicy } from './operation-coordinator.js';
import { createPluginCallbacks } from './plugin-callbacks.js';

function setUp() {
  const clock = heldClock();
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  return { clock, operations, withPluginCallback: createPluginCallbacks({ operations, timers: clock.timers }) };
}

it('lets the calls of many agents run one after the other, also while the application drains', async () => {
  const { operations, withPluginCallback } = setUp();
  const call = async (name: string) => {
    let running = 0;
    await withPluginCallback(name, async () => {
      // Read while this call holds its own lease, before it yields, so an overlapping call would
      // count 2.
      running = operations.activeRegistrations;
      await new Promise(setImmediate);
    });
    return running;
  };
  const all = () => Promise.all(['origin', 'reply', 'origin', 'reply'].map(call));
  expect(await all()).toEqual([1, 1, 1, 1]);
  operations.closeAdmission('quit');
  expect(await operations.allowTrustedCallbacks(all)).toEqual([1, 1, 1, 1]);
});

it('refuses at once during a transition, and after a while behind a call that does not end', async () => {
  const { clock, operations, withPluginCallback } = setUp();
  const installing = operations.acquire('openclaw-integration');
  await expect(withPluginCallback('origin', () => 1)).rejects.toThrow('connection_operation_in_progress');
  installing();

  operations.acquire('origin');
  // The lease taken above is not given back, so only the timer can end this wait; 20,000 ms is
  // exactly `patience`.
  const waiting = expect(withPluginCallback('reply', () => 1)).rejects.toThrow('connection_operation_in_progress');
  await clock.advance(20_000);
  await waiting;
  expect(clock.pending).toBe(0);
});
