/*
 * Reads the stored profile into the held account and retries after a failed read. Loading answers
 * with true or false instead of throwing, and leaves the reason in held.readError unless the
 * application is quitting. A retry checks the request, reserves the lifecycle and loads again
 * under a guard that notices a changed epoch. The running retry is kept as one shared promise,
 * which further read requests get and keyring changes wait for.
 */
import type { KeyringChange } from '../../../contracts/account.js';
import { Failure, systemCode } from '../../../contracts/failure.js';
import type { ReservedOperation } from '../../../contracts/operations.js';
import { credentialReadError, keyringMayHelp } from '../../../domain/account/credential-errors.js';
import type { Dependencies } from '../account-session.js';
import { accountBusy, type HeldAccount } from './held-account.js';

/** Reads the stored account at the start, and after a failure again: when the user asks for it, or the keyring comes. */
export function createLoading(held: HeldAccount, deps: Dependencies) {
  const { files, lifecycle, presentation, log } = deps;
  let recovery: Promise<{ ready: boolean }> | null = null;
  const followed = new Set<KeyringChange>();

  async function load(guard?: () => void): Promise<boolean> {
    const previous = held.profile;
    try {
      // A missing file means that there is no account: the profile becomes null and the load
      // succeeds.
      const stored = await files.read().catch((error: unknown) => {
        if (systemCode(error) === 'ENOENT') return null;
        throw error;
      });
      // Checked after the read and before the assignment, so a read that was overtaken can't
      // replace the profile.
      if (stored) guard?.();
      held.profile = stored?.profile ?? null;
      // The patch changes nothing; it makes the store persist the profile once more. The store
      // reads from the held view, so the profile has to be set first.
      if (stored?.rewrite) await held.store.update((latest) => latest, guard);
      // The backup comes before the profile is dropped. Should it fail, the catch below puts the
      // previous profile back.
      if (held.profile && held.profile.mode !== 'official' && !deps.allowSelf) {
        await files.backupSelf();
        held.profile = null;
      }
      held.readError = '';
      lifecycle.loaded(held.view);
      return true;
    } catch (error) {
      held.profile = previous;
      if (!lifecycle.quitting()) held.readError = credentialReadError(error);
      void log('credentials', '凭证读取失败', { error: credentialReadError(error) });
      return false;
    }
  }

  async function recover(input: { action?: 'read' | 'restart' } = {}) {
    // An object without an action means read, while null or a plain string gives undefined and is
    // refused.
    const action = typeof input === 'object' && input !== null ? (input.action ?? 'read') : undefined;
    if (action !== 'read' && action !== 'restart') throw new Failure('invalid_credential_recovery_action');
    if (lifecycle.storageBlocked()) throw new Failure('storage_migration_failed');
    if (lifecycle.quitting()) throw new Failure('application_is_quitting');
    if (!held.readError) return { ready: true };
    // A restart doesn't join the running retry but goes on to the check below.
    if (recovery && action === 'read') return recovery;
    lifecycle.assertRecoverable();
    if (action === 'restart') {
      presentation.restart();
      return { restarting: true as const };
    }
    const release = lifecycle.reserve('recover');
    // The promise is cleared before the change is announced, so whoever looks then finds no retry
    // under way.
    recovery = readAgain(release).finally(() => {
      release();
      recovery = null;
      presentation.changed();
    });
    return recovery;
  }

  async function readAgain(lease: ReservedOperation): Promise<{ ready: boolean }> {
    // Advancing from epoch 0 makes started 1. If something else advances to 2 during the read, the
    // guard throws inside load, which keeps the previous profile and returns false.
    held.advance();
    const started = held.epoch;
    try {
      await held.store.drain();
      await lease.prepare();
      const ready = await load(() => {
        if (lifecycle.quitting()) throw new Failure('application_is_quitting');
        if (held.epoch !== started) throw accountBusy();
      });
      return { ready };
    } catch (error) {
      if (!lifecycle.quitting()) held.readError = credentialReadError(error);
      void log('credentials', '本机凭证重试未完成', { error: credentialReadError(error) });
      return { ready: false };
    }
  }

  /**
   * Some keyrings start locked, and a read gives up before their user has typed the password. So both changes bring
   * another read, but only one each: any read may open a question.
   */
  async function keyringChanged(change: KeyringChange): Promise<void> {
    // It may have been started by the very read that is under way.
    if (change === 'started' && (recovery || !held.readError)) return;
    await lifecycle.started();
    await recovery;
    // Asked only after the waits, because the retry just awaited may have removed the error. The
    // change is noted before recovering, so a repeat during that read does nothing.
    if (!keyringMayHelp(held.readError) || followed.has(change)) return;
    followed.add(change);
    await recover();
  }

  return {
    load,
    recover,
    keyringChanged,
    get recovery() {
      return recovery;
    },
  };
}
