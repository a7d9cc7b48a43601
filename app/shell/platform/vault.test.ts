/*
 * Tests sealing and key handling with a keyring in memory, with the system's own, and with one
 * that can't be reached. A vault caches its key once it has it, so a later run is played by a new
 * vault over the same folder and entries.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withoutDescriptors } from '../../../test/support/descriptors.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { createKeyring, type Keyring } from './keyring.js';
import { createVault } from './vault.js';

/**
 * Passing the map in lets several vaults share the entries and a test take them away. `store`
 * reads the entry back because the vault compares the answer with the key it sent.
 */
function memoryKeyring(entries = new Map<string, Buffer>()): Keyring {
  return {
    read: async (name) => entries.get(name) ?? null,
    store: async (name, secret) => entries.set(name, secret).get(name)!,
    stop() {},
  };
}

test('a sealed text opens again in a later run, and not when a byte has changed', async () => {
  const folder = temporaryFolder();
  const keyring = memoryKeyring();
  const sealed = await createVault({ dataFolder: () => folder, keyring }).seal('秘密');
  expect(Buffer.from(sealed).subarray(0, 3).toString()).not.toBe('v10');
  expect(Buffer.from(sealed).includes('秘密')).toBe(false);

  const later = createVault({ dataFolder: () => folder, keyring });
  expect(await later.open(sealed)).toEqual({ text: '秘密', sealAgain: false });
  // One byte from each part: the mark fills 0 to 8, the nonce 9 to 20, the tag 21 to 36, and the
  // encrypted text the rest. A wrong mark is refused before decryption, the others by the
  // authentication.
  for (const index of [0, 12, 30, sealed.length - 1]) {
    const changed = Buffer.from(sealed);
    changed[index]! ^= 1;
    await expect(later.open(changed)).rejects.toThrow('vault_value_invalid');
  }
});

test('a lost key is replaced only once the sign-in that it sealed is gone', async () => {
  const folder = temporaryFolder();
  const entries = new Map<string, Buffer>();
  const lines: string[] = [];
  const vault = () =>
    createVault({ dataFolder: () => folder, keyring: memoryKeyring(entries), report: (line) => lines.push(line) });
  // Base64 as in the file below, where the vault looks for the encoded mark to learn whether a
  // sign-in depends on the old key.
  const sealed = Buffer.from(await vault().seal('secret')).toString('base64');
  const file = join(folder, 'service.json');
  writeFileSync(file, JSON.stringify({ version: 1, encrypted: sealed }));

  const kept = new Map(entries);
  entries.clear();
  const names = join(folder, 'vault.json');
  const damage = () => writeFileSync(names, '{"version":1,');
  // The key's entry is gone in all three cases. In the first "vault.json" still names it; in the
  // others the name is lost too, by a missing file and by one that can't be parsed.
  for (const lost of [() => {}, () => rmSync(names), damage]) {
    const before = readFileSync(names);
    lost();
    await expect(vault().available()).rejects.toThrow('vault_key_missing');
    // No new key was stored in place of the lost one.
    expect(entries.size).toBe(0);
    writeFileSync(names, before);
  }
  expect(lines[0]).toContain('log in again');

  for (const [name, key] of kept) entries.set(name, key);
  expect((await vault().open(Buffer.from(sealed, 'base64'))).text).toBe('secret');
  // The name is lost again, but with "service.json" gone nothing depends on the old key, so a new
  // one is made.
  damage();
  rmSync(file);
  expect(await vault().available()).toBe(true);
});

test.runIf(process.env.TAVIRN_VIRTUAL_DISPLAY)('the system keyring keeps the key', async () => {
  const folder = temporaryFolder();
  const sealed = await createVault({ dataFolder: () => folder }).seal('secret');
  expect((await createVault({ dataFolder: () => folder }).open(sealed)).text).toBe('secret');
});

test('without a keyring the vault says so once and the event loop goes on', async () => {
  const folder = temporaryFolder();
  const lines: string[] = [];
  const before = process.env.DBUS_SESSION_BUS_ADDRESS;
  // The keyring's child process inherits this environment, and no socket exists at that path.
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${folder}/nothing`;
  try {
    const vault = createVault({
      dataFolder: () => folder,
      keyring: createKeyring(),
      report: (line) => lines.push(line),
    });
    expect(await vault.available()).toBe(false);
    // The failed key isn't cached, so this asks the keyring again. It only rejects; the single
    // line comes from `available`.
    await expect(vault.seal('secret')).rejects.toThrow('system_keychain_unavailable');
  } finally {
    // Assigning undefined would store the text "undefined".
    if (before === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
    else process.env.DBUS_SESSION_BUS_ADDRESS = before;
  }
  expect(lines).toEqual([expect.stringMatching(/^The system keyring can't be used.*: .+\.$/)]);
});

test.runIf(process.platform === 'linux')(
  'without a free descriptor the keyring is unavailable for the moment',
  async () => {
    // `read` works apart from its object, since it uses no `this`.
    const { read } = createKeyring();
    await expect(withoutDescriptors(() => read('data'))).rejects.toThrow('system_keychain_unavailable');
  },
);
