import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import type { ChildProcess } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { localService } from '../support/account.js';
import { startApplication } from '../support/application.js';

const returned = 'tavirn://authorization/return';

test('on macOS the application has a Dock icon, and takes the focus after a relaunch and a return', async () => {
  const service = await localService();
  const application = await startApplication({ service, macOS: true, args: ['--credential-reopen'] });
  await application.signIn();
  const focused = application.done.tookFocus;
  expect(focused).toBe(2);
  expect(application.done.dockIcon).toMatch(/build\/icon\.png$/);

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
  const stored = readFileSync(join(dataFolder, 'service.json'), 'utf8');

  const open = vault.open;
  vault.open = () => new Promise(() => {});
  const asking = await startApplication({ service, macOS: true, dataFolder, vault });
  await expect.poll(asking.tavirn.startupStatus).toBe('keychain');
  expect(await asking.quit()).toBe(0);
  expect(readFileSync(join(dataFolder, 'service.json'), 'utf8')).toBe(stored);

  vault.open = open;
  vault.unlocked = false;
  const args = ['main.js', '--inspect=9229', '--credential-reopen'];
  const locked = await startApplication({ service, macOS: true, dataFolder, vault, args });
  expect(await locked.status()).toMatchObject({ credentialError: 'secure_storage_temporarily_unavailable' });
  const started: ChildProcess[] = [];
  const note = (message: unknown) => void started.push((message as { process: ChildProcess }).process);
  subscribe('child_process', note);
  onTestFinished(() => {
    unsubscribe('child_process', note);
    // It waits for this very process to end.
    for (const child of started) child.kill('SIGKILL');
  });
  expect(await locked.tavirn.recoverCredentials({ action: 'restart' })).toEqual({ restarting: true });
  expect(await locked.ended).toBe(0);
  expect(started.map(({ spawnargs }) => spawnargs.slice(-3))).toEqual([
    [process.execPath, 'main.js', '--credential-reopen'],
  ]);
});
