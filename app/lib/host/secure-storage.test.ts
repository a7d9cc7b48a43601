import { expect, test } from 'vitest';
import { testVault } from '../../../test/support/vault.js';
import { assertSecureStorage, createSecureStorage, openJSON, sealJSON } from './secure-storage.js';

const known = Buffer.from('v10 sealed with a key that everybody knows');

test('on Linux, values under the publicly known key are neither written nor opened', async () => {
  const asked: Uint8Array[] = [];
  const open = async (sealed: Uint8Array) => {
    asked.push(sealed);
    return { text: '"open"', sealAgain: true };
  };
  const native = { available: async () => true, seal: async () => known, open };
  const envelope = { encrypted: known.toString('base64') };

  const linux = createSecureStorage(native, 'linux');
  expect(await linux.encryptionAvailable()).toBe(false);
  await expect(sealJSON(linux, 1, 'secret')).rejects.toThrow('system_keychain_unavailable');
  await expect(openJSON(linux, envelope)).rejects.toThrow('system_keychain_unavailable');
  await expect(assertSecureStorage(linux, 'linux')).rejects.toThrow('linux_secret_store_unavailable');
  expect(asked).toEqual([]);

  const mac = createSecureStorage(native, 'darwin');
  await assertSecureStorage(mac, 'darwin');
  expect(await openJSON(mac, envelope)).toEqual({ value: 'open', sealAgain: true });
});

test('storage that is away is no storage', async () => {
  const vault = testVault();
  vault.unlocked = false;
  const storage = createSecureStorage(vault, 'darwin');
  await expect(assertSecureStorage(storage, 'darwin')).rejects.toThrow('system_keychain_unavailable');
});
