/*
 * Empties the keyring between two starts and follows what remains of the accounts. The starts
 * share one data folder and one map of keyring entries, so clearing the map takes the keys away
 * while the files stay. Two accounts sign in before the loss, so that both can be shown to come
 * back after it.
 */
import { expect, test } from 'vitest';
import type { Keyring } from '../../app/shell/platform/keyring.js';
import { createVault } from '../../app/shell/platform/vault.js';
import { localService } from '../support/account.js';
import { changeStoredProfile, startApplication } from '../support/application.js';
import { temporaryFolder } from '../support/temporary.js';
import { testVault } from '../support/vault.js';

test('when the keyring has lost its key, the sign-in can be removed, and every account signs in again', async () => {
  const service = await localService();
  const dataFolder = temporaryFolder();
  const entries = new Map<string, Buffer>();
  const keyring: Keyring = {
    read: async (name) => entries.get(name) ?? null,
    // Map.set returns the map itself, so the get behind it hands back the stored secret.
    store: async (name, secret) => entries.set(name, secret).get(name)!,
    stop() {},
  };
  const start = () => {
    // The methods of the real vault replace those of the same name in the test vault, whose other
    // members remain.
    const vault = Object.assign(testVault(), createVault({ dataFolder: () => dataFolder, keyring }));
    return startApplication({ service, dataFolder, vault });
  };

  const first = await start();
  await first.signIn();
  await first.tavirn.api('/api/v1/connections/notion/authorize', {});
  await first.quit();
  await changeStoredProfile(first, { onboardingComplete: true, feishu: { appId: 'cli_1', secret: 'secret' } });
  const second = await start();
  service.control.visitAs({ id: '2' });
  await second.signIn();
  await second.quit();

  entries.clear();
  const third = await start();
  expect(await third.status()).toMatchObject({ connected: false, credentialError: 'local_credentials_lost' });
  await expect(third.tavirn.official()).rejects.toThrow('local_credentials_lost');
  // Until this removal a new sign-in address is refused with the same error. Removing the sign-in
  // clears it.
  expect(await third.tavirn.disconnect()).toMatchObject({ credentialError: '' });
  await third.signIn();
  expect(await third.status()).toMatchObject({ connected: true });
  service.control.visitAs({ id: '1001' });
  await third.signIn();
  // The onboarding mark set before the loss is still there, while the Feishu secret is gone and
  // has to be entered again.
  const known = { connected: true, onboardingComplete: true, localFeishu: { configured: false } };
  expect(await third.status()).toMatchObject(known);
  await third.tavirn.api('/api/v1/connections/notion/authorize', {});
  await third.quit();
  expect(await (await start()).status()).toMatchObject(known);
});
