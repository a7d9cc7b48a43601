/*
 * Turns a failure of the current run into a saved pause: it records the failure, sets `paused`,
 * stops the receiver and then tries to switch the device off at the service. The returned function
 * doesn't wait for this; `state.failureDrain` holds the work and keeps a second failure from
 * starting it again.
 */
import { disableReceiving } from '../../../clients/account/device-state.js';
import { codeOf } from '../../../contracts/failure.js';
import type { ReceivingFailure } from '../../../contracts/reception/receiving.js';
import type { ReceiverCore, Run } from './receiver-state.js';

/** Gives receiving up after a failure that the Bridge can't get over. It stays off until the user starts it again. */
export function createFailurePause({ deps, state, stop }: ReceiverCore) {
  const { account, gate, loginSession, log } = deps;
  const isCurrent = (run: Run) => state.run === run;

  async function pause(run: Run) {
    const owner = account.profile;
    const { epoch } = account;
    // Lets a start under way settle, whether it succeeds or fails. The run may have been replaced
    // by then, hence the check that follows.
    await state.starting?.catch(() => {});
    if (!isCurrent(run) || !account.profile) return;
    // A failed save is only logged, so the stop below still takes place.
    await deps
      .updateProfile((profile) => ({ ...profile, paused: true }))
      .catch((error: unknown) => {
        void log('runtime', '停止状态未能保存', { error: 'receiver_pause_save_failed', reason: codeOf(error) });
      });
    deps.notifyReceiverChanged();
    if (!isCurrent(run)) return;
    await stop(false);

    // Owner and epoch date from before the first wait, so that the device state isn't sent for
    // another account.
    if (!owner || account.clearing || account.epoch !== epoch || !loginSession.isCurrent(owner)) return;
    await disableReceiving(state.capabilities, deps.api).catch((error: unknown) => {
      void log('runtime', '接收已停止，设备状态同步未完成', {
        error: 'device_state_sync_failed',
        reason: codeOf(error),
      });
    });
  }

  return (run: Run, failure: ReceivingFailure): void => {
    if (deps.maintenanceActive() || state.failureDrain || gate.busy() || account.clearing || !isCurrent(run)) return;
    state.failure = failure;
    deps.notifyReceiverChanged();
    state.failureDrain = pause(run)
      .catch((error: unknown) => {
        void log('runtime', '停止接收未完成，请查看诊断', { error: 'receiver_stop_failed', reason: codeOf(error) });
      })
      .finally(() => {
        state.failureDrain = null;
        deps.updateTray();
        deps.notifyReceiverChanged();
      });
  };
}

export type PauseAfterFailure = ReturnType<typeof createFailurePause>;
