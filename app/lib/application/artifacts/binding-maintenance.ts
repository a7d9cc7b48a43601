/*
 * Runs a sync of the pending bindings if the conditions allow it, and otherwise returns without a
 * word. Nothing is queued, so a skipped sync takes place when the caller asks again. While it runs
 * it holds a lease of the coordinator. Failures of single bindings and of the whole sync end in
 * the log and are not thrown.
 */
import type { AccountService, LoginSession, ServiceCall } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { OperationCoordinator } from '../../contracts/operations.js';
import type { ProfileView } from '../../contracts/profile.js';
import { pluginError } from '../../domain/openclaw/plugin-errors.js';
import { syncArtifactBindings } from './binding-sync.js';

interface Dependencies {
  account: Pick<AccountService, 'profile' | 'epoch'>;
  receiver: () => {
    readonly bridge: unknown;
    readonly stopping: boolean;
    readonly deviceCapabilities: Readonly<Record<string, unknown>> | null;
  };
  operations: Pick<OperationCoordinator, 'connectionBusy' | 'activeRegistrations' | 'acquire'>;
  loginSession: Pick<LoginSession, 'state'>;
  accountBinding: () => string;
  statePath: (owner: ProfileView) => string;
  quitting: () => boolean;
  api: ServiceCall;
  log: Log;
}

/** Asks the service again about bindings whose last request has an unknown outcome. */
export function createBindingMaintenance(deps: Dependencies) {
  const { account, operations, accountBinding, log } = deps;
  const report = (error: unknown) => void log('runtime', '产物关联等待核对', { error: pluginError(error) });

  function mayRun() {
    const { bridge, stopping, deviceCapabilities } = deps.receiver();
    return (
      bridge &&
      !stopping &&
      !deps.quitting() &&
      !operations.connectionBusy &&
      operations.activeRegistrations === 0 &&
      deps.loginSession.state.connected &&
      deviceCapabilities?.artifactBindingsVersion === 1
    );
  }

  return async function sync(): Promise<void> {
    // Taken once at the start: account changes over time, and assertCurrent compares it with this
    // epoch.
    const { profile, epoch } = account;
    if (!profile || !mayRun()) return;
    const binding = accountBinding();
    // Nothing is awaited between mayRun and here, so no other operation can begin between the
    // check and the lease.
    const release = operations.acquire('binding-sync');
    try {
      await syncArtifactBindings({
        statePath: deps.statePath(profile),
        device: profile.deviceId,
        send: deps.api,
        assertCurrent() {
          // Either difference ends the sync, so answers asked for under one account are not stored
          // under the next.
          const same = account.epoch === epoch && accountBinding() === binding;
          if (!same) throw new Failure('selected_service_or_space_changed');
        },
        pendingOnly: true,
        onError: report,
      });
    } catch (error) {
      report(error);
    } finally {
      release();
    }
  };
}
