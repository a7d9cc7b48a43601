import { expect, test } from 'vitest';
import { Failure } from '../../app/lib/contracts/failure.js';
import { localService } from '../../test/support/account.js';
import { heldClock } from '../../test/support/clock.js';
import { knownDevice } from '../../test/support/device.js';
import type { StatusLine } from '../desktop/status-lines.js';
import { keepPushConnection } from './push.js';

function keepPush(ticket: () => Promise<unknown>) {
  const lines: StatusLine[] = [];
  const clock = heldClock();
  const push = keepPushConnection({
    ticket,
    say: (line) => void lines.push(line),
    dispatchesChanged() {},
    reviewsChanged() {},
    timers: clock.timers,
    now: clock.now,
  });
  return { push, clock, last: () => lines.filter(({ module }) => module === 'push').at(-1) };
}

test('an attempt from before the computer slept takes nothing from the connection made since', async () => {
  const { send } = await knownDevice(await localService());
  let fail!: (error: Error) => void;
  const first = new Promise((_, reject) => (fail = reject));
  const tickets = [() => first, () => send('/api/v1/push-ticket', { signalPushVersion: 1 })];
  const { push, clock, last } = keepPush(() => tickets.shift()!());
  push.renew();
  await clock.advance(0);
  await expect.poll(() => push.connected).toBe(true);
  fail(new Failure('service_timeout'));
  await clock.settle();
  expect(last()).toMatchObject({ status: 'connected' });
});

const unfound = Object.assign(new TypeError('fetch failed'), { cause: { code: 'ENOTFOUND' } });

test.each([
  [new Failure('service_proxy_failed'), 'push_proxy_failed', 'tcp'],
  [unfound, 'push_dns_failed', 'dns'],
  [new Failure('rate_limited'), 'rate_limited', 'ticket'],
  [new Failure('service_response_invalid'), 'service_response_invalid', 'ticket'],
])('when asking for a ticket fails with "%s", it is told as %s in the phase %s', async (failure, error, phase) => {
  const { clock, last } = keepPush(() => Promise.reject(failure));
  await clock.settle();
  expect(last()).toMatchObject({ status: 'reconnecting', error, phase });
});
