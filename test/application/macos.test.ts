/*
 * Plays the events of a Mac to the application: opened addresses, a closed window, a locked or
 * silent keychain, and new notifications. Events go in through raise, and windows, dialogs and
 * focus are read back from what the application has done. Several tests compare counts before and
 * after an event, because repeating an effect would be as wrong as leaving it out. The keychain is
 * played by changing the vault object that successive starts share.
 */
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import SQLite from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { notificationPaths } from '../../app/lib/host/sources/notifications/system-notifications.js';
import { localService } from '../support/account.js';
import { startApplication } from '../support/application.js';

const returned = 'tavirn://authorization/return';

test('on macOS the application has a Dock icon, and takes the focus after a relaunch and a return', async () => {
  const service = await localService();
  const application = await startApplication({ service, macOS: true, args: ['--credential-reopen'] });
  await application.signIn();
  // Two so far: one for the relaunch that the argument announces, and one for the return from the
  // sign-in. The last line compares with this count.
  const focused = application.done.tookFocus;
  expect(focused).toBe(2);
  expect(application.done.dockIcon).toMatch(/build\/icon\.png$/);

  // The result says whether the application takes the address. One with a foreign scheme is left
  // alone.
  expect(application.raise.addressOpened('https://elsewhere.example')).toBe(false);
  application.window.close();
  // Until receiving was set up, the Dock is the way back.
  expect([application.window.visible, application.done.dockVisible]).toEqual([false, true]);
  expect(application.raise.addressOpened(returned)).toBe(true);
  await expect.poll(() => application.window.visible).toBe(true);
  expect(application.done.tookFocus).toBe(focused + 1);
});

test('on macOS a quit ends the wait for the keychain, and a relaunch comes back with the focus', async () => {
  const service = await localService();
  const first = await startApplication({ service, macOS: true });
  const { dataFolder, vault } = first;
  await first.signIn();
  await first.quit();
  // Kept to show that a quit during the wait writes nothing over the stored sign-in.
  const stored = readFileSync(join(dataFolder, 'service.json'), 'utf8');

  const open = vault.open;
  // A promise that never settles is a keychain question that nobody answers. The start stays at
  // this stage, and the quit has to end it without an answer.
  vault.open = () => new Promise(() => {});
  const asking = await startApplication({ service, macOS: true, dataFolder, vault });
  await expect.poll(asking.tavirn.startupStatus).toBe('keychain');
  expect(await asking.quit()).toBe(0);
  expect(readFileSync(join(dataFolder, 'service.json'), 'utf8')).toBe(stored);

  // The vault opens again from here on, but is locked, so the start gets past the question and
  // reports an error that is temporary.
  vault.open = open;
  vault.unlocked = false;
  const args = ['main.js', '--inspect=9229', '--credential-reopen'];
  const locked = await startApplication({ service, macOS: true, dataFolder, vault, args });
  expect(await locked.status()).toMatchObject({ credentialError: 'secure_storage_temporarily_unavailable' });
  const started: ChildProcess[] = [];
  const note = (message: unknown) => void started.push((message as { process: ChildProcess }).process);
  // Node.js publishes each child process that it creates on this channel. That is how the test
  // gets hold of the relaunched process, which the application doesn't hand out.
  subscribe('child_process', note);
  onTestFinished(() => {
    unsubscribe('child_process', note);
    // It waits for this very process to end.
    for (const child of started) child.kill('SIGKILL');
  });
  expect(await locked.tavirn.recoverCredentials({ action: 'restart' })).toEqual({ restarting: true });
  expect(await locked.ended).toBe(0);
  // The debugger argument is dropped, and the reopen argument stands there once although it was
  // passed before. Comparing the whole list also shows that a single process was started.
  expect(started.map(({ spawnargs }) => spawnargs.slice(-3))).toEqual([
    [process.execPath, 'main.js', '--credential-reopen'],
  ]);
});

test('what is shared on a Mac is kept after a yes, and once', async () => {
  const service = await localService();
  const application = await startApplication({ service, macOS: true });
  await application.signIn();
  const share = (query: string) => application.raise.addressOpened(`tavirn-share://capture?${query}`);
  const saved = async () => (await application.tavirn.api('/api/v1/events?include_saved=1')).items as unknown[];
  // Counts the questions put to the user, apart from other dialogs.
  const asked = () => application.done.dialogs.filter(({ kind }) => kind === 'ask').length;

  // This address has an unknown parameter and no requestId, so it is refused before anything is
  // asked.
  expect(share('text=Roses&more=1')).toBe(false);
  expect(share('text=Roses&requestId=r-1')).toBe(true);
  await expect.poll(asked).toBe(1);
  // The first question got no answer from the queue, so nothing may have been saved.
  expect(await saved()).toEqual([]);
  // Both rounds share the same requestId and give an answer, which brings the questions to 2 and
  // then 3. Still one item is saved in the end, so the requestId prevents a duplicate.
  for (const count of [2, 3]) {
    application.answers.ask.push(0);
    // The answer to the last question has been dealt with a moment after it was given.
    await expect.poll(() => share('text=Roses&requestId=r-1') && asked()).toBe(count);
  }
  await expect.poll(saved).toMatchObject([{ text: 'Roses' }]);
});

test('notifications of a Mac reach the inbox once each, without their content', async () => {
  const service = await localService();
  const application = await startApplication({ service, macOS: true });
  await application.signIn();
  // The calls below carry the revision of the current sign-in.
  const { authorizationRevision: authorization_revision } = await application.status();
  const ask = (action: 'configure' | 'status') =>
    application.tavirn.deviceNotifications({
      ...{ provider: 'mac-notifications', action, authorization_revision },
      ...(action === 'configure' && { enabled: true }),
    });
  // There is no notification database yet, so the wish to enable is turned down and has to be
  // repeated once the file exists.
  expect(await ask('configure')).toMatchObject({ enabled: false, status: 'store_missing' });

  // The path comes from the application's own function, so the test writes where the application
  // reads.
  const store = notificationPaths(application.dataFolder).mac;
  mkdirSync(dirname(store), { recursive: true });
  const db = new SQLite(store);
  onTestFinished(() => void db.close());
  db.exec(`CREATE TABLE app (app_id INTEGER PRIMARY KEY, identifier TEXT);
    CREATE TABLE record (rec_id INTEGER PRIMARY KEY, app_id INTEGER, uuid, delivered_date REAL, data BLOB);
    INSERT INTO app VALUES (1, 'com.example.chat')`);
  expect(await ask('configure')).toMatchObject({ enabled: true, status: 'ready' });
  // The content is a word that can be searched for: it must not turn up in the events.
  const insert = db.prepare("INSERT INTO record (app_id, uuid, delivered_date, data) VALUES (1, ?, ?, 'secret')");
  // The column counts seconds from a later starting point than Date.now(), so the milliseconds are
  // divided by 1000 and a fixed offset is taken off. The rows are added after enabling, as new
  // notifications would be.
  for (const uuid of ['one', 'two']) insert.run(uuid, Date.now() / 1000 - 978_307_200);

  const events = async () => (await application.tavirn.api('/api/v1/events?include_saved=1')).items as unknown[];
  const chat = expect.objectContaining({ title: 'com.example.chat' }) as unknown;
  // The application finds the rows in its own time, hence the long timeout. The list has to hold
  // exactly two entries, titled with the identifier from the app table.
  await expect.poll(events, { timeout: 25_000 }).toEqual([chat, chat]);
  expect(JSON.stringify(await events())).not.toContain('secret');
  const { connections } = await application.tavirn.api('/api/v1/state');
  expect(connections).toMatchObject({ 'mac-notifications': { enabled: true, ready: true } });
});
