import type { ProfileView } from '../../contracts/profile.js';
import { Failure } from '../../contracts/failure.js';

const controls = /[\u0000-\u001f\u007f]/;

/** The id of the user that an account summary belongs to. */
export function accountIdentity(summary: any): string {
  const id: unknown = summary?.user?.id;
  const text = typeof id === 'string' || Number.isSafeInteger(id) ? String(id) : '';
  if (!text.trim() || text.length > 128 || controls.test(text)) throw new Failure('account_identity_unavailable');
  return text;
}

/** Names an account in records, caches and scopes. */
export function accountBinding(profile: AccountKey | null | undefined): string {
  return profile ? JSON.stringify([profile.baseURL, profile.spaceId, profile.accountId ?? '']) : '';
}

export type AccountKey = Pick<ProfileView, 'baseURL' | 'spaceId' | 'accountId'>;

export function sameAccount(a: AccountKey | null | undefined, b: AccountKey | null | undefined): boolean {
  return Boolean(a && b) && accountBinding(a) === accountBinding(b);
}
