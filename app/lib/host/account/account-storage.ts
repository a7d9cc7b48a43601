import { lstat, readdir, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { ProfileView } from '../../contracts/profile.js';
import { accountFolder } from '../../domain/account/account-scope.js';
import { syncFolder, unlessMissing } from '../files.js';
import { sourceStateFile } from '../sources/source-state.js';

/**
 * Moves what a profile from before account ids has stored to the names that carry the id.
 * A move cut short is finished by the next one.
 */
export async function migrateAccountStorage(root: string, profile: ProfileView, accountId: string): Promise<void> {
  if (profile.accountId) {
    if (profile.accountId !== accountId) throw new Failure('account_identity_changed');
    return;
  }
  const owned = { ...profile, accountId };
  const source = accountFolder(root, profile);
  const destination = accountFolder(root, owned);
  const moved = await present(destination, 'folder');
  if ((await present(source, 'folder')) && !(moved && (await holdsOnlyLogs(source)))) {
    if (moved) throw new Failure('account_storage_conflict');
    await rename(source, destination);
    await syncFolder(dirname(destination));
  }
  for (const kind of ['local', 'reference'] as const) {
    const from = sourceStateFile(root, profile, kind);
    const to = sourceStateFile(root, owned, kind);
    if (!(await present(from, 'file'))) continue;
    if (await unlessMissing(lstat(to))) throw new Failure('account_storage_conflict');
    await rename(from, to);
  }
}

/** Until the profile has its id, the activity log goes on in the old folder. */
async function holdsOnlyLogs(folder: string): Promise<boolean> {
  return (await readdir(folder)).every((name) => name === 'logs');
}

async function present(path: string, kind: 'folder' | 'file'): Promise<boolean> {
  const found = await unlessMissing(lstat(path));
  if (found && !(kind === 'folder' ? found.isDirectory() : found.isFile())) {
    throw new Failure('account_storage_conflict');
  }
  return found !== null;
}
