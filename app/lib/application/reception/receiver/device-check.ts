/*
 * Asks the service once per call whether the device is enabled; when it isn't, pauses the profile,
 * reports an error code and stops the receiver. Run, owner and epoch are captured before the
 * request, and the answer counts only while all three still hold.
 */
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { ReceiverCore } from './receiver-state.js';

/** Asks from time to time whether this device may still receive, since that can be switched off elsewhere. */
export function createDeviceCheck({ deps, state, stop }: ReceiverCore, reportError: (code: string) => void) {
  const { account, gate, loginSession, log } = deps;
  let checking = false;

  return async function checkDevice(): Promise<void> {
    const { run, capabilities } = state;
    const owner = account.profile;
    const { epoch } = account;
    const possible = run && owner && capabilities?.deviceStateVersion && loginSession.state.connected;
    // Overlapping calls return at once, because `checking` stays set until the stop at the end has
    // finished too.
    if (checking || !possible || state.stopping || gate.quitting() || gate.busy()) return;

    const isCurrent = () =>
      account.epoch === epoch &&
      loginSession.isCurrent(owner) &&
      state.run === run &&
      !gate.busy() &&
      !gate.quitting() &&
      !account.clearing;
    const guard = () => {
      if (!isCurrent()) throw new Failure('selected_service_or_space_changed');
    };
    checking = true;
    try {
      const readable = capabilities.deviceStateReadVersion === 1;
      const answer = await deps.api(readable ? '/api/v1/device-state' : '/api/v1/account');
      // Only an explicit false counts: an answer without a device, or without the flag, leaves
      // receiving on.
      if (answer?.device?.enabled !== false || !isCurrent()) return;
      await deps.updateProfile((profile) => ({ ...profile, paused: true }), guard);
      reportError('device_disabled');
      await stop(false);
    } catch (error) {
      void log('runtime', codeOf(error), { error: codeOf(error) });
    } finally {
      checking = false;
    }
  };
}
