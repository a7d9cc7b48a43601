import { expect, test } from 'vitest';
import { Failure } from '../../app/lib/contracts/failure.js';
import { localService } from '../../test/support/account.js';
import { heldClock } from '../../test/support/clock.js';
import { knownDevice } from '../../test/support/device.js';
import type { StatusLine } from '../desktop/status-lines.js';
import { keepPushConnection } from './push.js';

test('an attempt from before the computer slept takes nothing from the connection made since', async () => {
  const { send } = await knownDevice(await localService());
  let fail!: (error: Error) => void;
  const first = new Promise((_, reject) => (fail = reject));
  const tickets = [() => first, () => send('/api/v1/push-ticket', { signalPushVersion: 1 })];
  const lines: StatusLine[] = [];
  const clock = heldClock();
  const push = keepPushConnection({
    ticket: () => tickets.shift()!(),
    say: (line) => void lines.push(line),
    dispatchesChanged() {},
    reviewsChanged() {},
    timers: clock.timers,
    now: clock.now,
  });
  push.renew();
  await clock.advance(0);
  await expect.poll(() => push.connected).toBe(true);
  fail(new Failure('service_timeout'));
  await clock.settle();
  expect(lines.filter(({ module }) => module === 'push').at(-1)).toMatchObject({ status: 'connected' });
});
