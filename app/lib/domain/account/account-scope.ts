import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { ProfileView } from '../../contracts/profile.js';
import type { AccountKey } from './account-identity.js';
import { partition } from './service-address.js';

export function accountFolder(root: string, { baseURL, spaceId, accountId }: AccountKey): string {
  return join(root, 'spaces', partition(baseURL, spaceId, accountId));
}

/** The path after which every store and journal of the account is named. */
export function accountStatePath(root: string, account: AccountKey): string {
  return join(accountFolder(root, account), 'bridge.json.state');
}

/** Names this device's signal inbox in the account folder. */
export function historyPartition({
  baseURL,
  spaceId,
  deviceId,
}: Pick<ProfileView, 'baseURL' | 'spaceId' | 'deviceId'>): string {
  return createHash('sha256').update([baseURL, spaceId, deviceId].join('\0')).digest('hex');
}

/** Tells hints and jobs of one account and login from those of the next. */
export function changeScope(account: AccountKey | null | undefined, revision: number, epoch: number): string {
  const name = account ? partition(account.baseURL, account.spaceId, account.accountId) : '';
  return JSON.stringify([name, revision, epoch]);
}
