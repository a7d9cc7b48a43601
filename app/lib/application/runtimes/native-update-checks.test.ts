/*
 * Drives the update checks with a held clock and a fake `check`, so that waiting times are exact
 * and answers can be delayed. One test pins the intervals to the millisecond; the other shows that
 * a plan is dropped once the account, the installation or the installed version differs.
 */
import { expect, test, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { ReleaseStatus } from '../../contracts/runtimes/plugin-releases.js';
import { createNativeUpdateChecks } from './native-update-checks.js';

const runtimes = { one: { runtime: 'codex', installationId: 'first' } };
const row = { instanceId: 'one', installed: true, pluginVersion: '0.1.0' } as RuntimeRow;

function checks() {
  const clock = heldClock();
  const available: ReleaseStatus = { status: 'available', candidate: { version: '0.2.0', compatible: true } };
  const check = vi.fn(async () => available);
  return { clock, check, updates: createNativeUpdateChecks({ check, changed() {}, now: clock.now }) };
}

test('looks up every half hour, and five minutes after a failure', async () => {
  const { clock, check, updates } = checks();
  // Lets the look-up finish before counting, so the number tells whether this probe started one.
  const probe = async () => {
    updates.probe('ann', runtimes, [row]);
    await clock.settle();
    return check.mock.calls.length;
  };
  // A plain error has no plugin code, so it appears below as the general registry failure.
  check.mockRejectedValueOnce(new Error('offline'));
  expect(await probe()).toBe(1);
  expect(updates.snapshot('ann', runtimes, [row])).toEqual({
    one: { status: 'error', error: 'plugin_registry_unavailable' },
  });
  // One millisecond short of five minutes: no new look-up yet.
  await clock.advance(299_999);
  expect(await probe()).toBe(1);
  await clock.advance(1);
  expect(await probe()).toBe(2);
  // The candidate has no integrity, hence the revision `bundled`.
  expect(updates.snapshot('ann', runtimes, [row])).toMatchObject({ one: { version: '0.2.0', revision: 'bundled' } });
  // After a success the wait is 1,800,000 milliseconds, again tried one short of it.
  await clock.advance(1_799_999);
  expect(await probe()).toBe(2);
  await clock.advance(1);
  expect(await probe()).toBe(3);
});

test('a plan is for one account, one installation and one installed version', async () => {
  const { clock, check, updates } = checks();
  updates.probe('ann', runtimes, [row]);
  await clock.settle();
  expect(updates.snapshot('bob', runtimes, [row])).toEqual({});
  expect(updates.snapshot('ann', { one: { runtime: 'codex', installationId: 'second' } }, [row])).toEqual({});
  expect(updates.snapshot('ann', runtimes, [{ ...row, pluginVersion: '0.2.0' }])).toEqual({});

  let answer!: (status: ReleaseStatus) => void;
  // Held open so that the account can change while the look-up is under way.
  check.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const refreshed = updates.refresh('ann', runtimes, [row], 'one');
  // Replaces ann's entries and starts a look-up for bob, which gets the default answer.
  updates.probe('bob', runtimes, [row]);
  // This late answer belongs to ann's dropped entry: her refresh fails, and bob's plan stays as it
  // is.
  answer({ status: 'unpublished' });
  await expect(refreshed).rejects.toThrow(new Failure('runtime_instance_unavailable'));
  expect(updates.snapshot('bob', runtimes, [row])).toMatchObject({ one: { status: 'available' } });
});
