import { enableReceiving } from '../../../clients/account/device-state.js';
import type { Capabilities, ServiceCall } from '../../../contracts/account.js';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import { officialProtocolReady } from '../../../domain/product.js';
import type { ReceivingAgents } from '../../../domain/runtimes/receiving-agents.js';
import { supportsVersion } from '../../../domain/version.js';
import type { DeviceRouteIdentity } from '../../../host/account/device-route-store.js';
import type { ReceiverCore } from './receiver-state.js';

/** One try to start receiving. */
export interface Attempt {
  /** The user's start may switch this device on again. */
  mayEnable: boolean;
  /** Fails as soon as anything that the start rests on has changed. */
  guard(): void;
  /** The device may receive now. */
  enabled(): void;
  send: ServiceCall;
  routeDevice(caps: Capabilities): Promise<DeviceRouteIdentity>;
}

/** Settles the account with the service, gate by gate, and launches the Bridge when all are open. */
export function createGates(
  core: Pick<ReceiverCore, 'deps' | 'state'>,
  launch: (file: string, routes: ReceivingAgents, configurationRead: () => void) => void,
) {
  const { deps, state } = core;
  const { log } = deps;
  const save = (change: Partial<ProfileView>, { guard }: Attempt) =>
    deps.updateProfile((profile) => ({ ...profile, ...change }), guard);

  function assertSupported(caps: Capabilities) {
    if (caps.artifactBindingsVersion !== 1) throw new Failure('artifact_binding_upgrade_required');
    state.pushEnabled = Boolean(caps.push);
    state.receivedEnabled = caps.receivedAckVersion === 2;
    const official = deps.account.profile?.mode === 'official';
    if (official && !officialProtocolReady(caps)) throw new Failure('service_protocol_not_ready');
    if (!supportsVersion(deps.version(), caps.minimumDesktopVersion)) throw new Failure('desktop_update_required');
    if (caps.dispatchVersion && caps.dispatchVersion !== 1) throw new Failure('unsupported_dispatch_version');
  }

  /** Feedback is delivered from this computer. Gives the account's state. */
  async function deliverLocally(attempt: Attempt): Promise<unknown> {
    const { guard, send } = attempt;
    const account = await send('/api/v1/state');
    guard();
    let { delivery } = account;
    if (delivery?.mode !== 'local') {
      delivery = await send('/api/v1/delivery-mode', { action: 'upgrade' });
      if (delivery.mode !== 'local') {
        const lost = delivery.inFlight?.some(({ unknown }) => unknown);
        throw new Failure(lost ? 'migration_outcome_unknown' : 'migration_in_flight');
      }
      guard();
    }
    await save({ dispatchVersion: 1 }, attempt);
    return { ...account, delivery };
  }

  async function prepareReminders(account: unknown, { guard }: Attempt) {
    try {
      await deps.notifications.prepare(account, guard);
    } catch (error) {
      void log('notifications', '旧提醒设置未能读取，可在消息提醒页重试', {
        error: 'notification_migration_pending',
        reason: codeOf(error),
      });
    }
  }

  async function start(routes: ReceivingAgents, attempt: Attempt) {
    const { guard } = attempt;
    let done!: () => void;
    const launching = new Promise<void>((read) => (done = read));
    const configurationRead = () => {
      if (state.launching === launching) state.launching = null;
      done();
    };
    state.launching = launching;
    try {
      const file = await deps.config(routes);
      guard();
      await deps.host.executable();
      guard();
      await save({ paused: false }, attempt);
      guard();
      deps.loginSession.assert();
      await deps.signalReception.reserveBridge();
      try {
        guard();
        launch(file, routes, configurationRead);
      } catch (error) {
        deps.signalReception.releaseBridge();
        throw error;
      }
    } catch (error) {
      configurationRead();
      throw error;
    }
  }

  /** After some months there are hundreds, and hardly one has changed at the service: receiving waits for none. */
  function checkBindings(device: DeviceRouteIdentity, send: ServiceCall) {
    const { run } = state;
    const assertCurrent = () => {
      if (!run || state.run !== run || state.stopping) throw new Failure('receiver_start_cancelled');
    };
    void deps.bindings({ device, send, assertCurrent }).catch((error: unknown) => {
      if (state.run === run) void log('runtime', codeOf(error), { error: codeOf(error) });
    });
  }

  return async function pass(attempt: Attempt): Promise<void> {
    const { guard, send } = attempt;
    if (state.run) return;
    const caps = await send('/api/v1/capabilities');
    guard();
    assertSupported(caps);
    const { integration, openClawPaused } = deps.account.profile ?? {};
    if (integration?.installed && !openClawPaused) await deps.agentIntegration({ action: 'status' });
    const routes = await deps.currentReceivingAgents(caps);
    guard();
    const account = caps.dispatchVersion === 1 ? await deliverLocally(attempt) : undefined;

    const device = await attempt.routeDevice(caps);
    state.capabilities = caps;
    guard();
    await deps.bindings({ device, send, assertCurrent: guard, pendingOnly: true });
    guard();
    await enableReceiving(caps, attempt.mayEnable, (endpoint, data) => {
      guard();
      return send(endpoint, data);
    });
    attempt.enabled();
    guard();
    if (caps.handoffVersion === 2) await prepareReminders(account, attempt);
    await start(routes, attempt);
    checkBindings(device, send);
  };
}
