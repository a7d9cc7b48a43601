/*
 * Drives `createDeliveries` with a held clock and one piece of work that fails three times and
 * then succeeds, and records the second at which each attempt starts.
 */
import { expect, test } from 'vitest';
import { Failure } from '../../app/lib/contracts/failure.js';
import { heldClock } from '../../test/support/clock.js';
import { createDeliveries, type Work } from './deliveries.js';

test('a full disk as a run begins costs a minute, and the agent is asked again soon after', async () => {
  const clock = heldClock();
  const started = clock.now();
  const attempts: number[] = [];
  const unavailable = new Failure('original_session_unavailable');
  const failures = [new Error('ENOSPC: no space left on device, write'), unavailable, unavailable];
  const work: Work = {
    id: 'batch',
    module: 'openclaw',
    begun: false,
    places: [],
    due: 0,
    async run() {
      attempts.push((clock.now() - started) / 1000);
      const failure = failures.shift();
      if (failure) throw failure;
    },
    waits() {},
    fails: () => false,
  };
  const sources = [() => (attempts.length < 4 ? [work] : [])];
  const { look } = createDeliveries({ sources, keep() {}, timers: clock.timers, now: clock.now, wait: async () => {} });
  look();
  await clock.settle();
  for (let second = 0; second < 100; second++) await clock.advance(1000);
  // The disk error has no code, so it costs 60 s and leaves the next pause at 5 s. The failure at
  // 60 waits those 5 s and doubles the pause, the one at 65 waits 10 s, and the run at 75
  // succeeds.
  expect(attempts).toEqual([0, 60, 65, 75]);
});
