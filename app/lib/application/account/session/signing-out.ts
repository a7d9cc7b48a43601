/*
 * Erases the held account in a single run that a second request can't join. The account's work is
 * aborted and its device paused; then the account is either remembered for a later login or has
 * its setup reset. Stored data, log and session are cleared after that, and the held profile
 * becomes null last. Authorization starts again when the run ends, even in failure, unless the
 * application is quitting.
 */
import { Failure, systemCode } from '../../../contracts/failure.js';
import type { Profile, ProfileView } from '../../../contracts/profile.js';
import { freshConnection } from '../../../domain/account/setup-reset-view.js';
import type { Dependencies } from '../account-session.js';
import { accountBusy, type HeldAccount } from './held-account.js';

/** Takes the account off this computer; on request with all that was set up for it. */
export function createSigningOut(held: HeldAccount, deps: Dependencies) {
  const { files, client, lifecycle, presentation, log } = deps;
  let cleanup: Promise<unknown> | null = null;

  async function forget(all = false): Promise<unknown> {
    if (cleanup) throw accountBusy();
    cleanup = erase(all).finally(() => {
      cleanup = null;
      if (!lifecycle.quitting()) lifecycle.startAuthorization();
    });
    return cleanup;
  }

  async function erase(all: boolean): Promise<unknown> {
    const release = lifecycle.reserve('erase');
    // While this is set, the store refuses writes unless the lifecycle allows a trusted callback.
    // The finally block takes it back, or a failed run would leave the store closed.
    held.clearing = true;
    try {
      held.advance();
      presentation.clearAvatar(held.epoch);
      lifecycle.cancelAuthorization();
      await held.store.drain();
      await release.prepare();
      if (held.profile) {
        // Done before both branches, so the view that is sent and remembered says paused.
        held.changeInPlace(held.profile, { paused: true });
        await pauseDevice(held.view!);
        if (all) await resetSetup(held.profile);
        else await files.retained.remember(held.view!);
      }
      // Read afresh, since the reset may have replaced the profile. Without an account it is null,
      // and the clearing still runs.
      const owner = held.view;
      await files.retained.clear(owner);
      await log.clear();
      await presentation.clearSession(owner, all);
      held.profile = null;
      held.readError = '';
      lifecycle.cleared();
      presentation.changed();
      return await presentation.status();
    } catch (error) {
      if (!['EACCES', 'EPERM', 'EISDIR', 'EROFS'].includes(systemCode(error) ?? '')) throw error;
      throw new Failure('local_credentials_clear_failed', { cause: error });
    } finally {
      held.clearing = false;
      release();
    }
  }

  async function pauseDevice(owner: ProfileView): Promise<void> {
    try {
      // A service that gives no confirmation costs a log entry only; the local erasing goes on.
      await client.pauseDevice(owner);
    } catch {
      void log('credentials', '本机接收已停止，远端停用未确认', { error: 'device_pause_unconfirmed' });
    }
  }

  /** Writes the reset profile first: after a crash the next start has the account with a reset setup. */
  async function resetSetup({ key, mode }: Profile): Promise<void> {
    // Kept because held.profile is replaced midway, while both resets at the end need the setup as
    // it was.
    const before = held.view!;
    await lifecycle.drain();
    const reset = { ...freshConnection(before), key, mode };
    await files.persist(reset);
    held.profile = { ...reset };
    await files.retained.remember(reset, { credentials: false });
    await lifecycle.reset(before);
    await files.reset(before);
  }

  return {
    forget,
    get cleanup() {
      return cleanup;
    },
  };
}
