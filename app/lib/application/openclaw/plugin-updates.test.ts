/*
 * Checks how local inspection, registry look-up and caching combine into one answer about the
 * plugin. `desktop` wires the real update service to a clock, profile and health record that the
 * tests change at will, and to two mocks whose calls are counted. The first test follows a release
 * from look-up to offer; the second changes the installation before and during a check.
 */
import { expect, test, vi } from 'vitest';
import type { RegistryCandidate } from '../../contracts/openclaw/plugin-update.js';
import type { IntegrationRecord, ProfileView } from '../../contracts/profile.js';
import { createPluginUpdates } from './plugin-updates.js';

const hour = 3_600_000;
const release = {
  version: '0.3.1',
  integrity: 'sha512-x',
  changes: [],
  compatible: true,
} as unknown as RegistryCandidate;

function desktop() {
  const time = { now: 10 * hour };
  // Passed on as `account` itself, so replacing `state.profile` later is seen by the service.
  const state = {
    profile: { baseURL: 'b', spaceId: 's', agentVersion: '2026.4.24', integration: { installed: true } } as ProfileView,
    health: null as { binding: string; result: IntegrationRecord } | null,
  };
  // Finds no update locally, so an offer can only come from the registry.
  const inspect = vi.fn(async () => ({ available: false, state: 'current' as const, installedVersion: '0.3.0' }));
  const lookup = vi.fn(async () => release);
  const updates = createPluginUpdates({
    account: state,
    metadata: { version: '0.3.0', tavirnPluginPackage: '@tavirn/openclaw-origin' },
    openclawIntegration: { health: () => state.health },
    inspectPluginUpdate: inspect,
    npmPluginCandidate: lookup,
    pluginPlatforms: () => ['github'],
    pluginScope: ({ integration }) => integration?.installationId ?? 'legacy',
    paths: { source: () => '/source', destination: () => '/destination' },
    socketFile: () => '/socket',
    now: () => time.now,
  });
  return { ...updates, state, time, inspect, lookup };
}

test('offers the registry release once it is known, and asks for it a few times a day', async () => {
  const { check, snapshot, time, lookup, inspect } = desktop();
  let answer!: (found: RegistryCandidate) => void;
  // Keeps the first look-up open, to show that an unforced check answers without waiting for it.
  lookup.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  expect(await check()).toMatchObject({ state: 'current' });
  answer(release);
  // The arriving release clears the cached result, which makes the next check inspect again.
  await expect.poll(() => snapshot()).toBeNull();
  const offer = { available: true, state: 'update_available', distribution: 'npm', version: '0.3.1' };
  expect(await check()).toMatchObject(offer);
  expect(snapshot()).toMatchObject(offer);
  // The clock hasn't moved, so this check is served from the cache and the count stays at two.
  await check();
  expect(inspect).toHaveBeenCalledTimes(2);

  lookup.mockRejectedValue(new Error('offline'));
  time.now += 7 * hour;
  // A failed look-up leaves the earlier candidate in force, so the offer survives.
  expect(await check(true)).toMatchObject(offer);
  await check();
  expect(lookup).toHaveBeenCalledTimes(2);
  // Forced, so the registry is asked again although the last look-up has only just ended.
  lookup.mockResolvedValue({ ...release, version: '0.3.2', compatible: false });
  expect(await check(true)).toMatchObject({ available: false, state: 'host_update_required', version: '0.3.2' });
});

test('answers nothing about a plugin that is gone, unconfirmed or replaced meanwhile', async () => {
  const { check, snapshot, state, inspect, lookup } = desktop();
  lookup.mockRejectedValue(new Error('offline'));
  const installed = state.profile;
  state.health = { binding: '["b","s",""]', result: { installed: true, activationPending: true } };
  expect(await check()).toBeNull();
  state.health = null;
  // The scope turns from `legacy:github` into `new:github` during the inspection, so its result is
  // dropped.
  inspect.mockImplementationOnce(async () => {
    state.profile = { ...installed, integration: { installed: true, installationId: 'new' } };
    return { available: false, state: 'current', installedVersion: '0.3.0' };
  });
  expect(await check()).toBeNull();
  inspect.mockRejectedValueOnce(new Error('/a/path'));
  // The failure is reduced to a fixed code; the path in its message doesn't reach the result.
  expect(await check()).toMatchObject({ available: false, error: 'openclaw_plugin_plan_invalid' });
  state.profile = { ...installed, integration: { installed: false } };
  expect([await check(), snapshot()]).toEqual([null, null]);
});
