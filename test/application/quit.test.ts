/*
 * Drives a started application through quits at awkward moments: during a write to the service,
 * during the start-up, during a store migration and during a sign-in. Each test holds something at
 * a known point, asks for the quit, and then checks the exit code and what was left on disk or on
 * the network. The receiver's stop is replaced by one shared mock, which counts the stops and can
 * be made to reject once. A test that starts the application again hands on the data folder and
 * the vault of the run before.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { domainFile, openDomainFile } from '../../app/lib/repositories/storage/index.js';
import { localService } from '../support/account.js';
import { readStoredProfile, startApplication } from '../support/application.js';
import { fillStore } from '../support/store/history.js';
import { waitAtGate } from '../support/store/run.js';
import { temporaryFolder } from '../support/temporary.js';

/** A receiver that doesn't stop is what makes a quit fail. */
const { stopReceiver } = vi.hoisted(() => ({ stopReceiver: vi.fn(async () => {}) }));
// vi.mock is moved above the imports, so the mock it uses has to come from vi.hoisted. Only stop
// is replaced on the real service.
vi.mock(import('../../app/lib/application/reception/receiver/receiver.js'), async (original) => {
  const { createReceiverService } = await original();
  return { createReceiverService: (deps) => Object.assign(createReceiverService(deps), { stop: stopReceiver }) };
});

/**
 * Reads the file instead of asking the application, so it also works after the end and shows what
 * was really written.
 */
const preferencesOf = ({ dataFolder }: { dataFolder: string }) =>
  (JSON.parse(readFileSync(join(dataFolder, 'preferences.json'), 'utf8')) as { preferences: unknown }).preferences;

test('quitting twice waits once for the change that is being written', async () => {
  const service = await localService();
  const application = await startApplication({ service });
  await application.signIn();
  const ending = vi.fn();
  application.shell.app.on('quitting', ending);
  const ended = vi.fn();
  void application.ended.then(ended);

  // The hold has to be in place before the change is sent; once `reached` settles, the change is
  // known to be under way.
  const held = service.control.hold({ path: '/api/v1/account/preferences' });
  const change = application.tavirn.preferences({ accountLocale: 'zh-CN', theme: 'dark' });
  await held.reached;
  // Earlier stops are forgotten here, so that the 1 expected below belongs to the two quits.
  stopReceiver.mockClear();
  await application.tavirn.quit();
  void application.quit();
  // New changes are refused while the older one is still let through, which is why the stored
  // theme ends as dark and not light.
  await expect(application.tavirn.preferences({ theme: 'light' })).rejects.toThrow('application_is_quitting');
  expect(application.tray!.tooltip).toBe('Tavirn · Quitting');
  expect(ended).not.toHaveBeenCalled();

  held.release();
  await change;
  expect(await application.ended).toBe(0);
  expect([stopReceiver, ending].map((call) => call.mock.calls.length)).toEqual([1, 1]);
  // One call is stored in two places: the theme in preferences.json, where the locale just says
  // 'account', and zh-CN itself in the profile.
  expect(preferencesOf(application)).toMatchObject({ theme: 'dark', locale: 'account' });
  expect(await readStoredProfile(application)).toMatchObject({ accountLocale: 'zh-CN' });
});

test('a quit during the start-up ends it early; if the quit fails, the start-up is made up for', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  await first.tavirn.preferences({ theme: 'dark' });
  await first.quit();

  const start = { service, dataFolder: first.dataFolder, vault: first.vault };
  // Taken before the vault is changed: both starts share this vault object, and each slow version
  // has to call the real open, not the slow one before it.
  const { open } = first.vault;
  /** The keyring asks for its password until somebody gives it. */
  const startSlowly = async () => {
    let give = () => {};
    const given = new Promise<void>((done) => (give = done));
    const asked = vi.fn(open).mockImplementation((sealed) => given.then(() => open(sealed)));
    first.vault.open = asked;
    const application = await startApplication(start);
    // Returning only after the vault was asked guarantees that the start-up is stuck in the middle
    // when the test quits.
    await expect.poll(() => asked).toHaveBeenCalled();
    return [application, give] as const;
  };
  const [early, letIn] = await startSlowly();
  await early.tavirn.quit();
  letIn();
  expect(await early.ended).toBe(0);
  expect(early.tray).toBeUndefined();

  const [second, letOn] = await startSlowly();
  // Not awaited yet, because this change can't be finished before the start-up is, and that still
  // waits for the keyring.
  const waiting = second.tavirn.preferences({ sidebarCollapsed: true });
  // Rejects one stop only; the quit at the end of the test gets the default again and succeeds.
  stopReceiver.mockRejectedValueOnce(new Error('receiver_stop_failed'));
  await second.tavirn.quit();
  letOn();

  await waiting;
  expect(await second.status()).toMatchObject({
    connected: true,
    quitting: false,
    runtimeError: 'receiver_stop_failed',
    preferences: { theme: 'dark', sidebarCollapsed: true },
  });
  expect(existsSync(join(second.dataFolder, 'agent.sock'))).toBe(true);
  expect(await second.quit()).toBe(0);
  expect(preferencesOf(second)).toMatchObject({ theme: 'dark', sidebarCollapsed: true });
});

test('a quit does not wait for the migration of a long history', async () => {
  const dataFolder = temporaryFolder();
  const statePath = join(dataFolder, 'spaces', 'a'.repeat(64), 'bridge.json.state');
  fillStore(statePath, ['one']);
  // While this is held, the migration gets nowhere.
  const gate = openDomainFile(domainFile(statePath, 'coordination-lock'));
  // Takes SQLite's write lock at once, without waiting for a first write.
  gate.exec('BEGIN IMMEDIATE');
  const application = await startApplication({ service: await localService(), dataFolder });
  // Node lists a ProcessWrap while a child process is running, so the quit isn't asked for before
  // there is one.
  await expect.poll(() => process.getActiveResourcesInfo()).toContain('ProcessWrap');
  expect(await Promise.race([application.quit(), waitAtGate(statePath)])).toBe(0);
  gate.close();
});

test('a quit gives up a sign-in that waits for the browser, and finishes one that was accepted', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.tavirn.official();
  expect(await first.quit()).toBe(0);
  await expect(fetch(first.done.openedAddresses[0]!)).rejects.toThrow('fetch failed');

  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  const held = service.control.hold({ path: '/api/client/token' });
  const signingIn = second.signIn();
  await held.reached;
  // Awaiting the quit here would block the test, since the accepted sign-in it has to finish is
  // held until the next line.
  const ended = second.quit();
  held.release();
  expect(await signingIn).toContain('You’re signed in to Tavirn');
  expect(await ended).toBe(0);
  expect(await readStoredProfile(second)).toMatchObject({ mode: 'official', accountId: '1001' });
});
