/*
 * Drives the login retries with a clock moved by hand and a real credential session whose
 * verification is a mock. Each test starts from offline(), where one check has failed, its call is
 * forgotten and the first retry timer is armed. The tests then move the clock or change the mock's
 * answer, and count calls, accepted logins and pending timers.
 */
import { expect, test, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import type { Owner } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import { createCredentialSession } from './credential-session.js';
import { createLoginRetries } from './login-retries.js';

const second = 1000;

/** A stored login that the service couldn't be asked about yet. */
async function offline() {
  const clock = heldClock();
  const owner: Owner = { baseURL: 'https://tavirn.example', key: 'key', spaceId: 'space', deviceId: 'device' };
  const state = { owner, allowed: true };
  const answer = vi.fn(async () => Promise.reject(new Failure('service_connection_failed')));
  const accepted = vi.fn();
  const session = createCredentialSession({
    getProfile: () => state.owner,
    verify: answer,
    onInvalidated: () => retries.changed(),
    onChecked: () => retries.changed(),
  });
  const retries = createLoginRetries({ session, allowed: () => state.allowed, accepted, timers: clock.timers });
  // The rejection is expected. The session reports it through its callbacks, and that arms the
  // first retry. Clearing the mock afterwards makes the counts below cover retries alone.
  await session.ensure().catch(() => {});
  answer.mockClear();
  return { clock, state, session, retries, answer, accepted };
}

test('a login that could not be checked is checked again, less and less often, until the usual check is as quick', async () => {
  const { clock, answer } = await offline();
  const tries = [];
  // Each of the first five steps is long enough for one more try. Then the next delay would reach
  // 30 seconds, so wait() arms nothing and ten more minutes add no call.
  for (const seconds of [2, 3, 5, 9, 17, 600]) {
    await clock.advance(seconds * second);
    tries.push(answer.mock.calls.length);
  }
  expect(tries).toEqual([1, 2, 3, 4, 5, 5]);
  expect(clock.pending).toBe(0);
});

test.each([
  ['accepts', async () => {}, 1],
  ['refuses', async () => Promise.reject(new Failure('api_key_invalid', { status: 401 })), 0],
])('a service that %s the login is asked no more', async (_, verdict, times) => {
  const { clock, answer, accepted } = await offline();
  answer.mockImplementation(verdict as never);
  await clock.advance(2 * second);
  expect([answer.mock.calls.length, accepted.mock.calls.length, clock.pending]).toEqual([1, times, 0]);
});

test('nothing is asked while it may not be, nor about another login', async () => {
  const { clock, state, retries, answer } = await offline();
  state.allowed = false;
  // A due retry that isn't allowed skips the question but still arms the next one, so the timer
  // outlives the pause.
  await clock.advance(6 * second);
  expect(answer).not.toHaveBeenCalled();
  state.allowed = true;
  state.owner = { ...state.owner, key: 'another' };
  retries.changed();
  expect(clock.pending).toBe(0);
});
