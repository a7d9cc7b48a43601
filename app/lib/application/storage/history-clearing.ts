/*
 * Clears the event history under a reservation of the operation lifecycle, after checking the
 * confirmation and that the request was made for the current login. Both change notices go out
 * after the clearing has succeeded.
 */
import type { AccountService } from '../../contracts/account.js';
import type { PublishChange } from '../../contracts/app-change.js';
import { Failure } from '../../contracts/failure.js';
import type { OperationLifecycle } from '../../contracts/operations.js';
import type { ProfileView } from '../../contracts/profile.js';

interface Dependencies {
  account: Pick<AccountService, 'require' | 'session'>;
  lifecycle: Pick<OperationLifecycle, 'reserve'>;
  /** A quit, maintenance or a browser sign-in goes on. */
  busy(): boolean;
  clear(owner: ProfileView): Promise<void>;
  publish: PublishChange;
}

/** Empties the account's event history on this computer, while nothing else works with it. */
export function createHistoryClearing({ account, lifecycle, busy, clear, publish }: Dependencies) {
  return async (input: { confirm: boolean; authorization_revision: number }): Promise<{ ok: true }> => {
    // Anything but a literal true is refused, a missing input included.
    if (input?.confirm !== true) throw new Failure('history_clear_confirmation_required');
    // A confirmation given before the account changed must not empty the history of the next one.
    if (input.authorization_revision !== account.session.state.revision) {
      throw new Failure('selected_service_or_space_changed');
    }
    const change = lifecycle.reserve('account-clear-event-history', {
      assertAvailable() {
        if (busy()) throw new Failure('connection_operation_in_progress');
      },
    });
    try {
      await change.prepare();
      await clear(account.require());
      publish('events.changed');
      publish('relationships.changed');
      return { ok: true };
    } finally {
      // Runs after a failed prepare or clear too, so the reservation doesn't outlast the attempt.
      change();
    }
  };
}
