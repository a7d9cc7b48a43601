import { join } from 'node:path';
import type { ProfileView } from '../../contracts/profile.js';
import { sha256 } from '../facts.js';
import type { AccountKey } from './account-identity.js';

const names = new Map<string, string>();

/** Many times a second somebody asks which account this is, and there are only a few. */
function nameOf(...parts: unknown[]): string {
  const text = parts.join('\0');
  const name = names.get(text) ?? sha256(text);
  names.set(text, name);
  return name;
}

/** Names the folder of an account below "spaces/". */
export function partition({ baseURL, spaceId, accountId }: AccountKey): string {
  return nameOf(baseURL, spaceId, ...(accountId ? ['account', accountId] : []));
}

export const accountFolder = (root: string, account: AccountKey): string => join(root, 'spaces', partition(account));

/** The path after which every store and journal of the account is named. */
export const accountStatePath = (root: string, account: AccountKey): string =>
  join(accountFolder(root, account), 'bridge.json.state');

type Device = Pick<ProfileView, 'baseURL' | 'spaceId' | 'deviceId'>;

/** Names this device's signal inbox and journals in the account folder. */
export const historyPartition = ({ baseURL, spaceId, deviceId }: Device): string => nameOf(baseURL, spaceId, deviceId);

/** Tells hints and jobs of one account and login from those of the next. */
export const changeScope = (account: AccountKey | null, revision: number, epoch: number): string =>
  JSON.stringify([account ? partition(account) : '', revision, epoch]);
