/*
 * Starts the application on data folders, keyrings and services in many states, and checks what it
 * reports and what it still lets the user do. Most tests sign in and quit first, then change a
 * file, the vault or the service, and start again with the same three things, which signedIn
 * returns together. Trouble shows in the status as storageRecovery, credentialError or one of the
 * login fields. Where there is a way back, the test removes the cause and waits for connected to
 * be true again.
 */
import { readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { domainDB } from '../../app/lib/repositories/storage/index.js';
import { localService } from '../support/account.js';
import { changeStoredProfile, startApplication } from '../support/application.js';
import { fillStore } from '../support/store/history.js';
import { temporaryFolder } from '../support/temporary.js';

/** A data folder with an account in it, and what it takes to start on it again. */
async function signedIn(dataFolder?: string) {
  const service = await localService();
  const application = await startApplication({ service, dataFolder });
  await application.signIn();
  // The application has to be gone before the folder is handed over, since the tests change its
  // files and start on it again.
  await application.quit();
  return { service, dataFolder: application.dataFolder, vault: application.vault };
}

test('a file in the place of the plugin socket stops the start-up, and the user can still quit', async () => {
  const service = await localService();
  const dataFolder = temporaryFolder();
  // The content is compared at the end, to show that the file was neither replaced nor removed.
  writeFileSync(join(dataFolder, 'agent.sock'), 'mine');
  const application = await startApplication({ service, dataFolder });
  await expect(application.status()).rejects.toThrow('desktop_startup_failed');
  await expect(application.tavirn.connect(service.address, service.control.newKey())).rejects.toThrow(
    'desktop_startup_failed',
  );
  // The start-up status still answers when status and connect are refused, so the window can learn
  // what happened.
  expect(await application.tavirn.startupStatus()).not.toBe('ready');
  await application.tavirn.quit();
  expect(await application.ended).toBe(0);
  expect(readFileSync(join(dataFolder, 'agent.sock'), 'utf8')).toBe('mine');
});

test('a plugin from an earlier installation is no reason not to start', async () => {
  const start = await signedIn();
  await changeStoredProfile(start, { integration: { installed: true, version: 2 } });
  const application = await startApplication(start);
  expect(await application.status()).toMatchObject({ connected: true, integration: { installed: true } });
});

test('data of a newer version is left alone until the user can retry, also where no plugin could connect', async () => {
  // A Unix socket's path may have 108 bytes on Linux. The folder name has 100 and '/agent.sock'
  // adds 11, so 111 are already too many and no plugin socket can be opened here.
  const start = await signedIn(join(temporaryFolder(), 'a'.repeat(100)));
  const schema = join(start.dataFolder, '.upgrade/schema.json');
  const known = readFileSync(schema, 'utf8');
  // The text from before is kept in `known`, because putting it back is what makes the retry
  // succeed.
  writeFileSync(schema, known.replace('"rules":1', '"rules":99'));

  const application = await startApplication(start);
  const { tavirn } = application;
  const code = 'domain_storage_upgrade_required';
  expect(await application.status()).toMatchObject({ connected: false, storageRecovery: { error: code } });
  await expect(tavirn.connect(start.service.address, start.service.control.newKey())).rejects.toThrow(
    'storage_migration_failed',
  );
  // While the newer version is still in the file, a retry gives the same code; after it is
  // restored, the same run recovers without a restart.
  await expect(tavirn.recoverStorage()).rejects.toThrow(code);
  writeFileSync(schema, known);
  expect(await tavirn.recoverStorage()).toEqual({ ready: true });
  expect(await application.status()).toMatchObject({ connected: true, storageRecovery: null });
});

test('a store that turns out to be damaged while it is used leads to the recovery', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  const { dataFolder, vault } = first;
  const [account] = readdirSync(join(dataFolder, 'spaces'));
  const statePath = join(dataFolder, 'spaces', account!, 'bridge.json.state');
  fillStore(statePath, ['one']);
  // Deletes the conversations behind the application's back. What refers to them stays, and that
  // is reported later as domain_reference_missing.
  domainDB(statePath, 'agents', (db) => db.exec('DELETE FROM conversations'));
  await first.quit();

  const start = { service, dataFolder, vault };
  const quick = await startApplication(start);
  // It starts again for it, unless it turns out before the account is loaded.
  const recovery = quick.status().then<unknown>(({ storageRecovery }) => storageRecovery ?? quick.ended);
  // A status without storageRecovery goes on to wait for the end, so this settles in either case.
  // The quit after it ends a run that has shown the recovery and stayed open.
  await Promise.race([quick.ended, recovery]);
  await quick.quit();
  const second = await startApplication(start);
  expect(await second.status()).toMatchObject({ storageRecovery: { error: 'domain_reference_missing' } });
});

test('a damaged history keeps out nobody else, and makes room for a new one once its own account is back', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  const { dataFolder, vault } = first;
  const [account] = readdirSync(join(dataFolder, 'spaces'));
  fillStore(join(dataFolder, 'spaces', account!, 'bridge.json.state'), ['one']);
  // Signing in as somebody else takes the first account out of use, so that its history can be
  // damaged without being the current one.
  service.control.visitAs({ id: '2' });
  await first.signIn();
  await first.quit();
  const damagedHistory = join(dataFolder, 'spaces', account!, 'data');
  // SQLite's page sizes are powers of two from 512 bytes up, so a file cut to 5000 bytes ends in
  // the middle of a page.
  truncateSync(join(damagedHistory, 'events.sqlite'), 5000);

  const start = { service, dataFolder, vault };
  const second = await startApplication(start);
  expect(await second.status()).toMatchObject({ connected: true, storageRecovery: null });
  service.control.visitAs({ id: '1001' });
  await second.signIn();
  // Signing in to the damaged account ends this run and asks for one new start; the recovery is
  // then offered by the third run.
  expect(await second.ended).toBe(0);
  expect(second.done.startsAgain).toBe(1);

  const third = await startApplication(start);
  const error = 'domain_storage_integrity_failed';
  expect(await third.status()).toMatchObject({ connected: false, storageRecovery: { error, damagedHistory } });
  // A plain retry never gives up the history: it fails with the same error, and a new one is begun
  // only when beginAnew asks for it.
  await expect(third.tavirn.recoverStorage()).rejects.toThrow(error);
  expect(await third.tavirn.recoverStorage({ beginAnew: true })).toEqual({ ready: true });
  expect(await third.status()).toMatchObject({ connected: true, storageRecovery: null });
  // The damaged file is kept under another name and not deleted.
  expect(readdirSync(damagedHistory).join()).toContain('events.sqlite.damaged-');
});

test('maintenance closes the application to everything but its status, across a restart, until it ends', async () => {
  const start = await signedIn();
  const { control } = start.service;
  const first = await startApplication(start);
  control.announce({ phase: 'maintenance', message: 'Back soon' });
  await expect(first.tavirn.account()).rejects.toThrow('service_maintenance');
  const resting = { serviceStatus: { phase: 'maintenance', message: 'Back soon' } };
  expect(await first.status()).toMatchObject(resting);
  // During maintenance the field is missing altogether, which is not the same as connected being
  // false.
  expect(await first.status()).not.toHaveProperty('connected');
  await expect(first.tavirn.storage()).rejects.toThrow('service_maintenance');
  await first.quit();

  // The service can't even tell any more: the last run knew.
  control.fail({ path: '/api/service-status', fault: { status: 502, body: '' } });
  // The status request fails in this run, so the phase and the message can only come from what the
  // first run stored.
  const second = await startApplication(start);
  expect(await second.status()).toMatchObject(resting);
  control.announce({ phase: 'normal' });
  // The first look may still be under way, and others join it.
  const comeBack = () => {
    // Focusing the window makes the application look at the service again, so each poll prompts a
    // new look.
    second.raise.windowFocused();
    return second.status();
  };
  await expect.poll(comeBack).toMatchObject({ connected: true });
});

test('without its keyring the application says so, and goes on once it is back', async () => {
  const start = await signedIn();
  // The application gets this same vault object, so switching the flag later also changes what the
  // running one finds.
  start.vault.unlocked = false;
  const application = await startApplication(start);
  const missing = 'linux_secret_store_unavailable';
  expect(await application.status()).toMatchObject({ connected: false, credentialError: missing });
  await expect(application.tavirn.official()).rejects.toThrow(missing);
  // With the keyring still locked, the recovery answers that it isn't ready instead of failing,
  // and can be tried again.
  expect(await application.tavirn.recoverCredentials()).toEqual({ ready: false });
  start.vault.unlocked = true;
  expect(await application.tavirn.recoverCredentials()).toEqual({ ready: true });
  expect(await application.status()).toMatchObject({ connected: true, credentialError: '' });
});

test('a keyring that comes later than the application brings the account back, and receiving with it', async () => {
  const start = await signedIn();
  await changeStoredProfile(start, { onboardingComplete: true });
  start.vault.unlocked = false;
  const application = await startApplication(start);
  expect(await application.status()).toMatchObject({ connected: false });
  start.vault.unlocked = true;
  // The event alone has to bring the account back; nobody asks for a recovery in this test.
  application.raise.keyringChanged('started');
  // As far as it gets without an agent.
  const receiving = { connected: true, receivingRetry: { error: 'available_agent_required' } };
  await expect.poll(application.status).toMatchObject(receiving);
});

test('a relaunch for the keyring drains, starts the application again and ends', async () => {
  const start = await signedIn();
  start.vault.unlocked = false;
  const application = await startApplication(start);
  // The caller gets its answer before the application ends, so the window isn't left with a broken
  // call.
  expect(await application.tavirn.recoverCredentials({ action: 'restart' })).toEqual({ restarting: true });
  expect(await application.ended).toBe(0);
  expect(application.done.startsAgain).toBe(1);
});

test('the window opens on the stored account while the service says nothing, and waits with what needs it', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  // The name has to have arrived before the quit, or the next run would have none to show while
  // the service is silent.
  await expect.poll(first.status).toMatchObject({ accountName: 'Mara Lindqvist' });
  await first.quit();
  const start = { service, dataFolder: first.dataFolder, vault: first.vault };
  await changeStoredProfile(start, { onboardingComplete: true });

  const held = ['/api/service-status', '/api/v1/capabilities'].map((path) => service.control.hold({ path }));
  // Counted before the start, so that the slice below holds the calls of the new run alone.
  const before = service.control.seen().length;
  const application = await startApplication(start);
  const { tavirn } = application;
  const open = { connected: true, accountName: 'Mara Lindqvist', loginRequired: false, loginCheckFailed: false };
  expect(await tavirn.status()).toMatchObject({ ...open, loginChecking: true, starting: false });
  expect(await tavirn.preferences({ theme: 'dark' })).toMatchObject({ theme: 'dark' });
  // Not awaited: it needs the service and can't be answered until the held calls are released.
  const events = tavirn.api('/api/v1/events?limit=5');
  await held[1]!.reached;
  // Receiving isn't offered while the sign-in is being checked. The menu throws at once, hence the
  // function around the call.
  expect(() => application.tray!.choose('Start receiving')).toThrow('offers no');
  const calls = service.control.seen().slice(before);
  // Exactly the two held calls were made, so the request for events is waiting inside the
  // application and hasn't been sent.
  expect(calls.map(({ call }) => call)).toEqual(['GET /api/service-status', 'GET /api/v1/capabilities']);

  held.forEach(({ release }) => release());
  expect(await events).toMatchObject({ items: [] });
  expect(await application.status()).toMatchObject({ ...open, loginChecking: false });
  // Now receiving starts by itself, as far as it gets without an agent.
  await expect.poll(application.status).toMatchObject({ receivingRetry: { error: 'available_agent_required' } });
});

test.each([
  ['refuses the key', { status: 401, body: '{"error":"api_key_invalid"}' }, { loginRequired: true }],
  ['cannot be asked', { status: 502, body: '' }, { loginCheckFailed: true }],
])('a service that %s after a while leads to the sign-in', async (_how, fault, expected) => {
  const start = await signedIn();
  const { control } = start.service;
  // Holding the capabilities keeps the check open long enough to see the stored account before the
  // bad answer arrives.
  const held = control.hold({ path: '/api/v1/capabilities' });
  // 100 times is more than the test needs, so that no later try gets a good answer.
  control.fail({ path: '/api/v1/account', fault, times: 100 });
  const { tavirn } = await startApplication(start);
  expect(await tavirn.status()).toMatchObject({ connected: true, loginChecking: true });
  held.release();
  await expect.poll(tavirn.status).toMatchObject({ connected: false, loginChecking: false, ...expected });
});

test('a second instance brings the first to the front and leaves every file as it is', async () => {
  const start = await signedIn();
  const first = await startApplication(start);
  await first.status();
  // Closing the window only hides it; the application goes on and can show it again.
  first.window.close();
  expect(first.window.visible).toBe(false);
  first.raise.secondInstance([]);
  await expect.poll(() => first.window.visible).toBe(true);
  await first.quit();

  const files = () =>
    readdirSync(start.dataFolder, { recursive: true, encoding: 'utf8' })
      .sort()
      .map((name) => [name, statSync(join(start.dataFolder, name)).mtimeMs]);
  // Taken after the first has quit, so that its last writes don't count as changes made by the
  // second.
  const before = files();
  const second = await startApplication({ ...start, firstInstance: false });
  expect(await second.ended).toBe(0);
  // The second instance never had a window, so even asking for it throws.
  expect(() => second.window).toThrow();
  expect(files()).toEqual(before);
});
