/*
 * Pins down how long a captured account context stays usable. The tests connect to a local
 * service, capture a context, change the account and ask the context again. Setup changes show
 * through, a new device id makes it fail, and a new login, a sign-out or a rejected key also
 * aborts its signal.
 */
import { expect, test } from 'vitest';
import { accountCore, localService } from '../../../../test/support/account.js';

async function captured() {
  const service = await localService();
  const core = accountCore();
  await core.account.connect(service.address, service.control.newKey(), 'official');
  return { ...core, service, context: core.contexts.capture(({ paused }) => ({ paused })) };
}

test('a context follows the setup of its account', async () => {
  const { account, context } = await captured();
  await account.update((profile) => ({ ...profile, paused: true }));
  // The owner was selected before the update, so it still has no paused value, while current()
  // selects again from the latest profile.
  expect([context.owner, context.current()]).toEqual([{ paused: undefined }, { paused: true }]);
  expect(context.scope).toBe(JSON.stringify([account.profile!.baseURL, 'local', '1001']));
});

test('another device id ends it without aborting its calls', async () => {
  const { account, contexts, context } = await captured();
  await account.update((profile) => ({ ...profile, deviceId: 'routed' }));
  expect(() => context.assertCurrent()).toThrow('selected_service_or_space_changed');
  expect(context.signal!.aborted).toBe(false);
  contexts.capture().assertCurrent();
});

test.each([
  ['another connect', 'selected_service_or_space_changed'],
  ['a sign-out', 'service_not_connected'],
  ['a rejected login', 'login_required'],
])('%s ends it and its calls', async (change, code) => {
  const { account, client, service, context } = await captured();
  if (change === 'another connect') await account.connect(service.address, account.profile!.key, 'official');
  if (change === 'a sign-out') await account.forget();
  if (change === 'a rejected login') {
    service.control.revokeKeys();
    // The key is revoked at the service alone, so the session learns of it through this refused
    // request.
    await expect(client.request(account.profile, '/api/v1/state')).rejects.toThrow('api_key_invalid');
  }
  expect(() => context.assertCurrent()).toThrow(code);
  expect(context.signal!.aborted).toBe(true);
});
