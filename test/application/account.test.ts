/*
 * Runs the application against a local service and checks what signing in, signing out and
 * changing accounts leave behind. Each test starts a service of its own and steers it through
 * `service.control`, for example to revoke keys or to change who the browser is signed in as. A
 * restart is played by quitting and starting again with the same data folder and vault. What was
 * kept is then read from the status or from the stored profile.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Profile } from '../../app/lib/contracts/profile.js';
import { localService } from '../support/account.js';
import { changeStoredProfile, readStoredProfile, startApplication } from '../support/application.js';

/**
 * Differs from a fresh set-up in what the status shows: a fresh one has `onboardingComplete` false
 * and no Feishu configured.
 */
const setUp = {
  agent: '/usr/bin/openclaw',
  onboardingComplete: true,
  feishu: { appId: 'cli_1', secret: 'feishu-secret-of-mara' },
} satisfies Partial<Profile>;

test('a user signs in through the browser, and stays signed in until the service revokes the key', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  expect(await first.status()).toMatchObject({ connected: false, loginRequired: false });

  const page = await first.signIn();
  expect(page).toContain('You’re signed in to Tavirn');
  expect(await first.status()).toMatchObject({ connected: true, mode: 'official', pairing: false });
  expect(await first.tavirn.account()).toMatchObject({ user: { name: 'Mara Lindqvist' } });
  expect(await first.quit()).toBe(0);

  // Both the folder and the vault are handed on, so this start has everything the first one
  // stored.
  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  expect(await second.status()).toMatchObject({ connected: true });
  service.control.revokeKeys();
  // This call is the one that meets the revoked key. The status is read after it, when the
  // rejection has already turned into a demand to sign in.
  await expect(second.tavirn.account()).rejects.toThrow('api_key_invalid');
  const rejected = { connected: false, loginRequired: true, runtimeError: 'login_required' };
  expect(await second.status()).toMatchObject(rejected);
  expect(second.window.pushes.map(({ channel }) => channel)).toContain('tavirn:authorization-changed');
  await second.quit();

  const third = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  // Nothing has called the account in this run, so the demand to sign in must have outlasted the
  // restart.
  expect(await third.status()).toMatchObject(rejected);
  await third.signIn();
  expect(await third.status()).toMatchObject({ connected: true, loginRequired: false, runtimeError: '' });
});

test('signing out keeps the set-up for the next time, a reset forgets it', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  await first.quit();
  // Written while no application is running, so that the next start reads it from the folder.
  await changeStoredProfile(first, setUp);

  const again = { service, dataFolder: first.dataFolder, vault: first.vault };
  const second = await startApplication(again);
  const before = await second.status();
  expect(before).toMatchObject({ connected: true, localFeishu: { configured: true } });
  // The set-up disappears from view here, but isn't lost: the next sign-in brings it back.
  expect(await second.tavirn.disconnect()).toMatchObject({ connected: false, localFeishu: { configured: false } });
  expect(existsSync(join(first.dataFolder, 'service.json'))).toBe(false);
  await second.signIn();
  const restored = await second.status();
  // Restored set-ups come back paused, though nobody paused this one, and under the same device
  // id.
  expect(restored).toMatchObject({ localFeishu: { appId: 'cli_1' }, paused: true, deviceId: before.deviceId });

  const { authorizationRevision } = restored;
  const reset = { confirm: true, authorization_revision: authorizationRevision };
  // Revision 0 overrides the current one because it follows the spread. The reset is tied to the
  // sign-in it was asked for: this one is refused, and the same request with the real revision
  // goes through below.
  await expect(second.tavirn.clearCredentials({ ...reset, authorization_revision: 0 })).rejects.toThrow(
    'selected_service_or_space_changed',
  );
  expect(await second.tavirn.clearCredentials(reset)).toMatchObject({ connected: false });
  // The scripts are joined into one text, so it doesn't matter which of them carries the key.
  expect(second.window.scripts.join()).toContain('tavirn:integration-order:');
  await second.signIn();
  expect(await second.status()).toMatchObject({
    connected: true,
    onboardingComplete: false,
    localFeishu: { configured: false },
  });

  // What comes after it counts again.
  const instance = `${service.address}/gitlab`;
  // The reset must forget only what came before it. A GitLab instance saved now has to survive the
  // sign-out and sign-in that follow.
  await second.tavirn.api('/api/v1/connections/gitlab/local', { action: 'save', instance, token: 'glpat-ann' });
  await second.tavirn.disconnect();
  await second.signIn();
  expect((await second.tavirn.api('/api/v1/state')).gitlab_local).toMatchObject({ instances: [{ instance }] });
});

test('each account has its own set-up, whoever signs in between', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  await first.quit();
  await changeStoredProfile(first, setUp);

  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  const { deviceId } = await second.status();
  // Only the browser changes its account. The application learns of it through the next sign-in,
  // without a sign-out in between.
  service.control.visitAs({ id: '2' });
  await second.signIn();
  const other = await second.status();
  expect(other).toMatchObject({ connected: true, onboardingComplete: false, localFeishu: { configured: false } });
  // The device id belongs to the account's set-up as well, and returns with it below.
  expect(other.deviceId).not.toBe(deviceId);
  service.control.visitAs({ id: '1001' });
  await second.signIn();
  expect(await second.status()).toMatchObject({ onboardingComplete: true, paused: true, deviceId });
  await second.quit();
  // Read after quitting, so this is what the folder holds, including the parts that the status
  // doesn't show, such as the secret.
  expect(await readStoredProfile(second)).toMatchObject({ ...setUp, accountId: '1001' });
});

test('an address and a key connect as well, and bad ones say why', async () => {
  const service = await localService();
  const application = await startApplication({ service });
  const { connect } = application.tavirn;
  const key = service.control.newKey();
  await expect(connect('http://somewhere.example', key)).rejects.toThrow('service_url_must_be_https_origin');
  // Neither text has the form of an issued key, which is `tvn_` and 43 characters, 47 in all. Too
  // short and long enough give the same error.
  await expect(connect(service.address, 'k')).rejects.toThrow('invalid_api_key');
  await expect(connect(service.address, 'x'.repeat(40))).rejects.toThrow('invalid_api_key');
  expect(await application.status()).toMatchObject({ connected: false });
  // The last argument asks for `official`, yet the mode turns out as `self`: an address entered by
  // hand decides it, not the caller's word.
  await application.ask('tavirn:connect', service.address, key, 'official');
  expect(await application.status()).toMatchObject({ connected: true, mode: 'self', baseURL: service.address });
  await application.quit();

  const again = await startApplication({ service, dataFolder: application.dataFolder, vault: application.vault });
  expect(await again.status()).toMatchObject({ connected: true, mode: 'self' });
});

test('a computer binds its own route once, and proves it at the next sign-in', async () => {
  const service = await localService();
  // With room for one computer, the second sign-in below succeeds only if it proves the route
  // bound by the first. Otherwise the bound device would count as another computer and the service
  // would answer `device_limit_exceeded`.
  service.control.changeAccount({ deviceLimit: 1 });
  const application = await startApplication({ service });
  await application.signIn();
  const authorize = () => application.tavirn.api('/api/v1/connections/notion/authorize', {});
  const { url } = await authorize();
  const { deviceId } = await application.status();
  // Opening the address plays the browser's part and completes the Notion connection.
  await fetch(url);
  expect(await application.tavirn.api('/api/v1/state')).toMatchObject({ connections: { notion: { connected: true } } });
  await authorize();
  // Two authorizations have run by now, but the route was bound for the first alone.
  expect(service.control.seen().filter(({ call }) => call === 'POST /api/v1/devices/bind')).toHaveLength(1);

  await application.tavirn.disconnect();
  await application.signIn();
  expect(await application.status()).toMatchObject({ connected: true, authorizationError: '', deviceId });

  service.control.revokeRoutes();
  // The first call after the revocation fails and the next one succeeds under a new device id, so
  // the old route is given up in between.
  await expect(authorize()).rejects.toThrow('device_route_required');
  await authorize();
  expect((await application.status()).deviceId).not.toBe(deviceId);
});

test('signing out waits for nothing that the service does not answer', async () => {
  const service = await localService();
  const application = await startApplication({ service });
  await application.signIn();
  const held = service.control.hold({ path: '/api/v1/usage' });
  const usage = application.tavirn.api('/api/v1/usage');
  // The expectation is attached before the sign-out, so that the rejection is already handled when
  // it comes.
  const refused = expect(usage).rejects.toThrow('selected_service_or_space_changed');
  // Without this wait the sign-out could overtake the request, and nothing would be pending to
  // break off.
  await held.reached;
  expect(await application.tavirn.disconnect()).toMatchObject({ connected: false });
  await refused;
});

test('the summary follows a sign-in at once, and with it language and picture', async () => {
  const service = await localService();
  const avatarUrl = 'https://avatars.githubusercontent.com/u/1001';
  service.control.changeAccount({ locale: 'zh-CN', user: { avatarUrl } });
  const application = await startApplication({
    service,
    // Answers with a small picture of its own, so the avatar needs no network.
    fetch: async () => new Response('picture', { headers: { 'content-type': 'image/png' } }),
  });
  // Makes the application follow the account's language, which was set to Chinese above.
  await application.tavirn.preferences({ locale: 'account' });
  await application.signIn();
  // Polled, as language, tooltip and picture may arrive after `signIn` has resolved.
  await expect.poll(application.status).toMatchObject({ locale: 'zh-CN' });
  await expect.poll(() => application.tray!.tooltip).toBe('Tavirn · 未启用接收');
  await expect.poll(application.tavirn.accountAvatar).toMatch(/^data:image\/png/);
});

test('what was asked for one account never reaches the next', async () => {
  const service = await localService();
  const { control } = service;
  const application = await startApplication({ service });
  const { tavirn } = application;
  await application.signIn();

  // All three calls are stopped at the service, so the account can change while they are under
  // way.
  const [usage, state, language] = ['usage', 'state', 'account/preferences'].map((name) =>
    control.hold({ path: `/api/v1/${name}` }),
  );
  const answers = Promise.allSettled([
    tavirn.api('/api/v1/usage'),
    tavirn.api('/api/v1/state'),
    tavirn.preferences({ accountLocale: 'zh-CN' }),
  ]);
  await Promise.all([usage!.reached, state!.reached, language!.reached]);
  control.visitAs({ id: '2' });
  const connecting = tavirn.connect(service.address, control.newKey());
  // The order matters: the language change is answered before `connect` is awaited, the two reads
  // only when the next account is connected. Their answers then come too late and must be
  // rejected.
  language!.release();
  await connecting;
  usage!.release();
  state!.release();

  expect(await answers).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }, { status: 'fulfilled' }]);
  expect(await application.status()).toMatchObject({ connected: true, mode: 'self' });
  await application.quit();
  // The language change itself succeeded, but for the earlier account, so the profile now stored
  // must not carry it.
  expect(await readStoredProfile(application)).not.toHaveProperty('accountLocale');
});
