/*
 * Turns an address and a key into the held profile. The input is checked and the service asked
 * first, so a refused login leaves the held account in place. Then the account held until now is
 * remembered, the new one's earlier data is restored and merged, and the result is persisted. Only
 * after that does the epoch move on and the session accept the profile. One lifecycle reservation
 * spans all of it and is released on failure too.
 */
import type { Capabilities, Owner } from '../../../contracts/account.js';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Profile, ProfileView } from '../../../contracts/profile.js';
import { accountIdentity, sameAccount } from '../../../domain/account/account-identity.js';
import type { Dependencies } from '../account-session.js';
import type { HeldAccount } from './held-account.js';
import type { Verification } from './verifying.js';

/** Signs in with a login that the service confirms, and brings back what the account had on this computer. */
export function createConnecting(held: HeldAccount, { session, verifyOwner }: Verification, deps: Dependencies) {
  const { files, client, lifecycle, presentation, log } = deps;

  function checkedOrigin(baseURL: string, mode: 'self' | 'official'): string {
    // Only the literal IPv4 loopback host passes here, so even localhost is refused. An address
    // that can't be parsed falls through to validateOrigin.
    if (deps.localQA && mode === 'self' && URL.canParse(baseURL) && new URL(baseURL).hostname !== '127.0.0.1') {
      throw new Failure('local_qa_service_required');
    }
    return client.validateOrigin(baseURL);
  }

  return async function connect(baseURL: string, key: string, mode: 'self' | 'official' = 'self') {
    // Reserved outside the try, since a reservation that throws leaves nothing to release.
    const release = lifecycle.reserve('connect');
    try {
      if (mode !== 'official') lifecycle.cancelAuthorization();
      if (held.readError) throw new Failure(held.readError);
      await release.prepare();
      lifecycle.connecting();

      const login = { baseURL: checkedOrigin(baseURL, mode), key: checkedKey(key) };
      const capabilities = checkedCapabilities(await client.capabilities(login).catch(refusal));
      const { spaceId } = capabilities;
      const accountId = mode === 'official' ? accountIdentity(await client.summary(login)) : undefined;
      // Verifying gives such a profile its account id. It has to happen before the comparison
      // below, which reads held.profile again and then finds the id.
      if (held.profile && isLegacyOf(held.profile, { ...login, spaceId })) await verifyOwner(held.profile);

      const target = { ...login, spaceId, accountId, mode };
      const again = sameAccount(held.profile, target);
      const restored = again ? {} : await files.retained.restore(login.baseURL, spaceId, accountId);
      // Must come before the update, which replaces held.profile: afterwards the view would
      // already be the new account's.
      if (held.profile && !again) await files.retained.remember(held.view!);
      // Later entries win, so the new login overrides whatever the base says. With nothing
      // restored, the profile gets a new device id, an empty agent, and a fence that is true in
      // official mode and false in self mode.
      await held.store.update((latest) => {
        const base: Partial<ProfileView> = again ? latest : restored;
        return {
          ...base,
          ...target,
          deviceId: base.deviceId || deps.newDeviceId(),
          agent: base.agent ?? '',
          integrationFence: base.integrationFence ?? accountId !== undefined,
        };
      });

      // The new profile is persisted by now, so work that still runs under the old login can be
      // aborted.
      held.advance();
      session.accept(held.profile!);
      held.readError = '';
      // It may change the device id, so it comes before anybody reads.
      await lifecycle.introduce(capabilities);
      lifecycle.connected(held.view!);
      presentation.changed();
      void log('service', '服务连接成功', { baseURL: login.baseURL, spaceId });
      return { capabilities };
    } finally {
      release();
    }
  };
}

/**
 * Takes printable ASCII of at least 32 characters: a key of 31, or one with a line break in it, is
 * refused before any request is made.
 */
function checkedKey(key: unknown): string {
  // The HTTP client quotes a header it refuses, so nothing else may get that far.
  if (typeof key !== 'string' || !/^[\x20-\x7e]{32,}$/.test(key)) throw new Failure('invalid_api_key');
  return key;
}

/** A new key that the service refuses is no login that has expired. */
function refusal(error: unknown): never {
  // Only this one code is translated, with the cause kept; other failures pass on unchanged.
  throw codeOf(error) === 'api_key_invalid' ? new Failure('invalid_api_key', { cause: error }) : error;
}

function checkedCapabilities(answer: any): Capabilities {
  if (answer?.apiVersion !== 'v1' || typeof answer.spaceId !== 'string') {
    throw new Failure('unsupported_service_version');
  }
  return answer as Capabilities;
}

/** Whether this is the same login, stored before profiles had account ids. */
function isLegacyOf(profile: Profile, login: Pick<Owner, 'baseURL' | 'spaceId' | 'key'>): boolean {
  // The key has to match as well: another key for the same space is not taken for the stored
  // login.
  return (
    profile.mode === 'official' &&
    !profile.accountId &&
    profile.baseURL === login.baseURL &&
    profile.spaceId === login.spaceId &&
    profile.key === login.key
  );
}
