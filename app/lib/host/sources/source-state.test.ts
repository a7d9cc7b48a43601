import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { testVault } from '../../../../test/support/vault.js';
import type { ProfileView } from '../../contracts/profile.js';
import { createSecureStorage } from '../secure-storage.js';
import { createSourceState, sourceStateFile } from './source-state.js';

const owner: ProfileView = {
  baseURL: 'https://tavirn.example',
  key: 'key',
  spaceId: 'space',
  mode: 'self',
  deviceId: 'device',
  feishu: { appId: 'cli_1', secret: 'secret' },
};

const log = async () => {};

test('a state file is named after its account, device and application', () => {
  const name = (...parts: string[]) => createHash('sha256').update(parts.join('\0')).digest('hex');
  const login = ['https://tavirn.example', 'space', 'device'];
  const known = { ...owner, accountId: 'me' };
  expect(sourceStateFile('/data', owner)).toBe(`/data/feishu-local-${name(...login)}.json`);
  expect(sourceStateFile('/data', known)).toBe(`/data/feishu-local-${name(...login, 'me')}.json`);
  expect(sourceStateFile('/data', known, 'reference')).toBe(
    `/data/feishu-reference-${name(...login, 'cli_1', 'me')}.json`,
  );
  expect(sourceStateFile('/data', known, 'reference', 'gitlab')).toBe(
    `/data/gitlab-reference-${name(...login, '', 'me')}.json`,
  );
});

test('state comes back as it was and is sealed meanwhile', async () => {
  const file = join(temporaryFolder(), 'state.json');
  const secureStorage = createSecureStorage(testVault());
  const available = async () => {};
  const store = createSourceState({ file: () => file, secureStorage, available, invalidVersion: 'other_version', log });
  expect(await store.load(owner)).toBeNull();
  await store.save(owner, { cursor: 'comment-17' });
  expect(await store.load(owner)).toEqual({ cursor: 'comment-17' });
  expect(readFileSync(file, 'latin1')).not.toContain('comment-17');
  writeFileSync(file, '{"version":2}');
  await expect(store.load(owner)).rejects.toThrow('other_version');
});

test.each(['an empty file', 'a lost key'])(
  'after %s a collector begins anew, but not while nobody can tell',
  async (what) => {
    const folder = temporaryFolder();
    const file = join(folder, 'state.json');
    const vault = testVault();
    const log = vi.fn(async () => {});
    const secureStorage = createSecureStorage(vault);
    const store = createSourceState({
      file: () => file,
      secureStorage,
      available: async () => {},
      invalidVersion: '',
      log,
    });
    await store.save(owner, { cursor: 'comment-17' });
    if (what === 'a lost key') vault.loseKey();
    else writeFileSync(file, '');

    vault.unlocked = false;
    await expect(store.load(owner)).rejects.toThrow();
    vault.unlocked = true;
    // The window asks while the collector does.
    const begin = async () => {
      expect(await store.load(owner)).toBeNull();
      await store.save(owner, { cursor: 'comment-18' });
    };
    await Promise.all([begin(), store.load(owner)]);
    expect(await store.load(owner)).toEqual({ cursor: 'comment-18' });
    expect(log.mock.calls).toHaveLength(1);
    expect(readdirSync(folder)).toHaveLength(2);
  },
);
