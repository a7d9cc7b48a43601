/*
 * Captures the account as it stands at one moment, so that longer work can notice when it has
 * changed underneath. A capture keeps the profile, epoch, revision and signal, and later checks
 * read the dependencies again and compare. The owner stays as first selected, while current()
 * selects from the newest profile.
 */
import type { AccountContext, AccountContexts, Owner } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { ProfileView } from '../../contracts/profile.js';
import { accountBinding } from '../../domain/account/account-identity.js';

interface Dependencies {
  /** Fails while the account can't be worked with. */
  requireAccount: () => ProfileView;
  epoch: () => number;
  revision: () => number;
  isCurrent: (owner: Owner) => boolean;
  signal?: () => AbortSignal;
}

export function createAccountContexts(deps: Dependencies): AccountContexts {
  function capture<Selection>(select: (profile: ProfileView) => Selection): AccountContext<Selection> {
    const profile = deps.requireAccount();
    const epoch = deps.epoch();
    const revision = deps.revision();
    const signal = deps.signal?.();

    function latest(): ProfileView {
      // Asked first, so that its own failure, such as login_required, comes out instead of the
      // general code below.
      const now = deps.requireAccount();
      const same = deps.epoch() === epoch && deps.revision() === revision && deps.isCurrent(profile);
      if (signal?.aborted || !same) throw new Failure('selected_service_or_space_changed');
      return now;
    }

    return {
      owner: select(profile),
      epoch,
      revision,
      scope: accountBinding(profile),
      signal,
      assertCurrent: () => void latest(),
      current: () => select(latest()),
    };
  }

  return { capture: (select: (profile: ProfileView) => any = (profile) => profile) => capture(select) };
}
