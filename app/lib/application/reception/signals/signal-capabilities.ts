import type { Capabilities, ServiceCall } from '../../../contracts/account.js';
import type { ReceptionJob, SignalCapabilities } from '../../../contracts/reception/signals.js';
import { createSteadyClock, type Now } from '../../../contracts/time.js';

interface Dependencies {
  changeScope(): string;
  /** An authenticated request for the current account. */
  request: ServiceCall;
  /** Makes sure that the service knows this device. */
  deviceRoute(capabilities: Capabilities, send: ServiceCall): Promise<unknown>;
  now?: Now;
  steady?: Now;
}

const lifetime = 5 * 60_000;

/** Which sources of signals the service has for this account, read anew every five minutes. */
export function createSignalCapabilities(deps: Dependencies) {
  const { changeScope, request, deviceRoute, now = Date.now, steady = createSteadyClock() } = deps;
  let cached: { scope: string; until: number; capabilities: SignalCapabilities } | undefined;

  async function read({ signal, assertCurrent }: ReceptionJob): Promise<SignalCapabilities> {
    const scope = changeScope();
    if (cached?.scope === scope && cached.until > steady()) return cached.capabilities;
    const send: ServiceCall = (endpoint, data) => request(endpoint, data, signal);
    const offered = await send('/api/v1/capabilities');
    assertCurrent();
    const { signalPushVersion } = (offered.push ?? {}) as Record<string, unknown>;
    const push = signalPushVersion === 1 && offered.signalPushVersion === 1;
    if (push) {
      await deviceRoute(offered, send);
      assertCurrent();
    }

    let share = offered.systemShareVersion === 1;
    if (share && push) {
      try {
        const grant = (await send('/api/v1/connections/desktop/share/status', {})) as Record<string, unknown>;
        share = grant.active === true && Number(grant.expiresAt) > now();
      } catch {
        // Whether anything may be shared is not worth missing what already was.
      }
      assertCurrent();
    }

    const capabilities = {
      push,
      github: offered.githubSignalVersion === 1,
      githubUpdates: offered.githubSignalUpdates === true,
      collaboration: offered.collaborationSignalVersion === 1,
      workspace: offered.workspaceSignalsVersion === 1,
      batch: offered.batchSourcesVersion === 1,
      browserMark: offered.browserMarkVersion === 1,
      markLocalImages: offered.browserMarkLocalImages === true,
      gmail: offered.gmailSignalsVersion === 1,
      share,
    };
    cached = { scope: changeScope(), until: steady() + lifetime, capabilities };
    return capabilities;
  }

  return { read, forget: () => void (cached = undefined) };
}
