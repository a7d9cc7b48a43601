import type { LoginSession, Owner } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import { loginRejected } from '../../domain/account/credential-errors.js';

interface Dependencies {
  getProfile: () => Owner | null;
  /** Proves the credential to the service. Gets the very object that `getProfile` gave. */
  verify: (owner: Owner) => Promise<void>;
  /** The service refused the current login. */
  onInvalidated: (refusal: Error) => void;
  /** The service accepted the stored login, or for the first time couldn't be asked. */
  onChecked: () => void;
}

type Possible = Owner | null | undefined;

function sameLogin(a: Possible, b: Possible): boolean {
  if (!a || !b) return false;
  return a.baseURL === b.baseURL && a.spaceId === b.spaceId && a.accountId === b.accountId && a.key === b.key;
}

function sameCredential(a: Possible, b: Possible): boolean {
  return sameLogin(a, b) && a?.deviceId === b?.deviceId;
}

/** A stored login is no proof that it still holds. This keeps the verdict, and gets it with one verification at a time. */
export function createCredentialSession({ getProfile, verify, onInvalidated, onChecked }: Dependencies): LoginSession {
  let credential: Owner | null = null;
  let verified = false;
  let rejected = false;
  let checked = false;
  let pending: Promise<void> | null = null;
  let revision = 0;

  function synchronise(): Owner | null {
    const profile = getProfile();
    if ((profile || credential) && !sameCredential(profile, credential)) {
      if (!sameLogin(profile, credential)) verified = rejected = checked = false;
      pending = null;
      revision++;
    }
    // The newest object even when nothing changed: it may yet get its account id in place.
    credential = profile;
    return profile;
  }

  function isCurrent(owner: Possible): boolean {
    return sameCredential(owner, synchronise());
  }

  async function ensure(owner: Possible = synchronise()): Promise<void> {
    if (!owner) throw new Failure('service_not_connected');
    if (!isCurrent(owner)) throw new Failure('selected_service_or_space_changed');
    if (rejected) throw new Failure('login_required');
    if (verified) return;
    if (!pending) {
      const running = verification(credential!).finally(() => {
        if (pending === running) pending = null;
      });
      pending = running;
    }
    return pending;
  }

  async function verification(owner: Owner): Promise<void> {
    const started = revision;
    const stillAsked = () => isCurrent(owner) && revision === started;
    // `verify` may ask for this session, which must already know that a verification is in flight.
    await Promise.resolve();
    try {
      await verify(owner);
      if (!stillAsked()) throw new Failure('selected_service_or_space_changed');
      verified = checked = true;
      onChecked();
    } catch (error) {
      if (!reject(error, owner) && !checked && stillAsked()) {
        checked = true;
        onChecked();
      }
      throw error;
    }
  }

  function reject(error: unknown, owner: Possible): boolean {
    if (!loginRejected(error) || !isCurrent(owner) || rejected) return false;
    verified = false;
    rejected = checked = true;
    revision++;
    onInvalidated(error as Error);
    return true;
  }

  return {
    get state() {
      synchronise();
      return { connected: verified && !rejected, rejected, revision };
    },
    get checked() {
      synchronise();
      return checked;
    },
    isCurrent,
    assert() {
      synchronise();
      if (rejected) throw new Failure('login_required');
      if (!verified) throw new Failure('login_verification_required');
    },
    ensure,
    accept(owner) {
      if (!isCurrent(owner)) throw new Failure('selected_service_or_space_changed');
      verified = checked = true;
      rejected = false;
      pending = null;
      revision++;
    },
    reject,
  };
}
