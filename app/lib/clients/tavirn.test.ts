import { beforeEach, expect, test } from 'vitest';
import type { LocalService } from '../../../service/server.js';
import { accountCore, localService } from '../../../test/support/account.js';

let service: LocalService;
beforeEach(async () => void (service = await localService()));

const path = '/api/v1/account/preferences';
const sent = () => service.control.seen().filter(({ call }) => call === `POST ${path}`);

/** An account that was loaded from its file, so that nobody has verified its login yet. */
async function restarted() {
  const { root, vault, account } = accountCore();
  await account.connect(service.address, service.control.newKey(), 'official');
  const core = accountCore({ root, vault });
  await core.account.load();
  return core;
}

test('nothing is sent for an account that changed during the verification', async () => {
  const { account, client } = await restarted();
  const held = service.control.hold({ path: '/api/v1/account' });
  const call = client.request(account.profile, path, { locale: 'en' });
  const failed = expect(call).rejects.toThrow('selected_service_or_space_changed');
  await held.reached;
  await account.connect(service.address, service.control.newKey(), 'self');
  held.release();
  await failed;
  expect(sent()).toEqual([]);
});

test('an answer that comes after the account changed counts as none', async () => {
  const { account, client } = await restarted();
  const held = service.control.hold({ path });
  const call = client.request(account.profile, path, { locale: 'en' });
  const failed = expect(call).rejects.toThrow('connection_operation_in_progress');
  await held.reached;
  service.control.visitAs({ id: 'second' });
  await account.connect(service.address, service.control.newKey(), 'official');
  held.release();
  await failed;
  expect(sent()).toHaveLength(1);
});

test('a revoked key is noticed once, and no later call is sent', async () => {
  const { account, client, events } = await restarted();
  await client.request(account.profile, '/api/v1/state');
  service.control.revokeKeys();
  const calls = [1, 2].map(() => client.request(account.profile, path, { locale: 'en' }));
  await Promise.all(calls.map((call) => expect(call).rejects.toThrow('api_key_invalid')));
  await expect(client.request(account.profile, path, { locale: 'en' })).rejects.toThrow('login_required');
  expect(events.filter((event) => event === 'invalidated')).toHaveLength(1);
  expect(sent()).toHaveLength(2);
});

test('the caller can end a call at any time', async () => {
  const { account, client } = await restarted();
  const held = service.control.hold({ path: '/api/v1/state' });
  const caller = new AbortController();
  const call = client.request(account.profile, '/api/v1/state', undefined, caller.signal);
  const failed = expect(call).rejects.toThrow('enough');
  await held.reached;
  caller.abort(new Error('enough'));
  await failed;
  await expect(client.request(null, '/api/v1/state')).rejects.toThrow('service_not_connected');
});
