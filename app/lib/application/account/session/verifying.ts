import { Failure } from '../../../contracts/failure.js';
import type { Profile } from '../../../contracts/profile.js';
import { accountIdentity } from '../../../domain/account/account-identity.js';
import type { Dependencies } from '../account-session.js';
import { createCredentialSession } from '../credential-session.js';
import { accountChanged, type HeldAccount } from './held-account.js';

/** Asks the service whether the login still holds, and belongs to the account that is held. */
export function createVerification(held: HeldAccount, { files, client, lifecycle, presentation }: Dependencies) {
  const session = createCredentialSession({
    getProfile: () => held.profile,
    async verify(owner) {
      const { signal } = held;
      const capabilities = await client.capabilities(owner, signal);
      if (capabilities?.spaceId !== owner.spaceId) throw accountChanged();
      await verifyOwner(owner as Profile, signal);
    },
    onInvalidated(refusal) {
      held.breakFence(refusal);
      lifecycle.invalidated();
    },
    onChecked: presentation.changed,
  });

  async function verifyOwner(owner: Profile, signal?: AbortSignal): Promise<void> {
    if (owner.mode !== 'official') return;
    const summary: unknown = await client.summary(owner, signal);
    if (owner.accountId ? !session.isCurrent(owner) : owner !== held.profile) throw accountChanged();
    const accountId = accountIdentity(summary);
    if (!owner.accountId) await adopt(owner, accountId);
    else if (owner.accountId !== accountId) throw new Failure('account_identity_changed');
  }

  /** Gives a profile from before account ids its id, and moves what it has stored. */
  async function adopt(owner: Profile, accountId: string): Promise<void> {
    const assertHeld = () => {
      if (owner !== held.profile) throw accountChanged();
    };
    await files.migrate(held.viewOf(owner), accountId);
    assertHeld();
    await files.retained.remember({ ...held.viewOf(owner), accountId });
    assertHeld();
    // The session must hold this very object by now, or the id would make it another login.
    session.isCurrent(owner);
    held.changeInPlace(owner, { accountId });
    await held.store.update((latest) => latest, assertHeld);
  }

  return { session, verifyOwner };
}

export type Verification = ReturnType<typeof createVerification>;
