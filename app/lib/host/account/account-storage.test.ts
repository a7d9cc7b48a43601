/*
 * Runs migrateAccountStorage on temporary folders, for a profile that has no account id yet. Its
 * old folder holds bridge.json and logs, and a source state file lies under a name of its own. The
 * tests cover a move that is interrupted and repeated, names that are already taken, links, and
 * profiles that have their id.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { watchFlushes } from '../../../../test/support/flushes.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { ProfileView } from '../../contracts/profile.js';
import { accountFolder } from '../../domain/account/account-scope.js';
import { sourceStateFile } from '../sources/source-state.js';
import { migrateAccountStorage } from './account-storage.js';

const profile: ProfileView = {
  baseURL: 'https://tavirn.example',
  key: 'key',
  spaceId: 'space',
  mode: 'official',
  deviceId: 'device',
};
const owned = { ...profile, accountId: 'me' };

function prepared() {
  const root = temporaryFolder();
  const [source, destination] = [accountFolder(root, profile), accountFolder(root, owned)];
  mkdirSync(join(source, 'logs'), { recursive: true });
  writeFileSync(join(source, 'bridge.json'), '{}');
  writeFileSync(sourceStateFile(root, profile, 'reference'), '{}');
  return { root, source, destination, migrate: () => migrateAccountStorage(root, profile, 'me') };
}

test('a move that was cut short can be repeated, although the log went on in the old folder', async () => {
  const { root, source, destination, migrate } = prepared();
  const blocking = sourceStateFile(root, owned, 'reference');
  // The link leads nowhere, but lstat sees the link itself, so the name counts as taken.
  symlinkSync('nowhere', blocking);
  const taken = await watchFlushes(dirname(destination));
  await expect(migrate()).rejects.toThrow('account_storage_conflict');
  expect(taken()).toEqual([]);
  // The folder moves before the state files, so it has already arrived when the link stops the
  // move.
  expect(readdirSync(destination).sort()).toEqual(['bridge.json', 'logs']);

  rmSync(blocking);
  // An old folder with nothing but logs is no conflict, so the repeated move goes on to the state
  // file that was left.
  mkdirSync(join(source, 'logs'), { recursive: true });
  await migrate();
  await migrate();
  // existsSync would be false for the dangling link, so this is the moved file.
  expect(existsSync(blocking)).toBe(true);
});

test('two folders with content are a conflict, and nothing moves', async () => {
  const { root, source, destination, migrate } = prepared();
  // Even an empty destination is a conflict, because the old folder holds more than logs.
  mkdirSync(destination);
  await expect(migrate()).rejects.toThrow('account_storage_conflict');
  expect(readdirSync(source).sort()).toEqual(['bridge.json', 'logs']);
  // The conflict is found before the state files have their turn.
  expect(existsSync(sourceStateFile(root, profile, 'reference'))).toBe(true);
});

test('a link is not followed, and a profile with an id has nothing to move', async () => {
  const root = temporaryFolder();
  const source = accountFolder(root, profile);
  mkdirSync(dirname(source));
  // The link leads to a real folder, but lstat doesn't report it as a directory.
  symlinkSync(root, source);
  await expect(migrateAccountStorage(root, profile, 'me')).rejects.toThrow('account_storage_conflict');
  // The link is still in place: a profile with a matching id returns before the disk is looked at.
  await migrateAccountStorage(root, owned, 'me');
  await expect(migrateAccountStorage(root, owned, 'you')).rejects.toThrow('account_identity_changed');
});
