/*
 * Sets up the Bridge in its two forms: a receiver that keeps running and single commands that
 * start the same binary. Both get the same configuration and environment. The configuration and
 * the receiver refer to each other through functions, the admin part chooses between the running
 * receiver and a command, and account events reset the receiver's login state. Shared state is
 * small: the receiver's current `bridge`, which several callbacks consult to see whether one runs,
 * and the version last read.
 */
import { syncArtifactBindings } from '../../lib/application/artifacts/binding-sync.js';
import { publishReviewChanges } from '../../lib/application/coordination/change-notifications.js';
import { createDeliveryNotices } from '../../lib/application/reception/receiver/delivery-notices.js';
import { createExecutionAdmin } from '../../lib/application/reception/receiver/execution-admin.js';
import { createReceiverConfiguration } from '../../lib/application/reception/receiver/receiver-configuration.js';
import type { ReceiverDependencies } from '../../lib/application/reception/receiver/receiver-state.js';
import { createReceiverService, type Receiver } from '../../lib/application/reception/receiver/receiver.js';
import { createDeviceStateClient } from '../../lib/clients/account/device-state.js';
import type { ServiceCall } from '../../lib/contracts/account.js';
import type { RuntimeRow } from '../../lib/contracts/desktop-status.js';
import type { DomainContext } from '../../lib/contracts/domain-context.js';
import { codeOf } from '../../lib/contracts/failure.js';
import type { OperationLifecycle } from '../../lib/contracts/operations.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import { pluginError } from '../../lib/domain/openclaw/plugin-errors.js';
import { queueFile } from '../../lib/host/events/journal-files.js';
import { createExecutionAdminHost } from '../../lib/host/reception/execution-admin.js';
import { createReceiverConfigurationHost } from '../../lib/host/reception/receiver-configuration.js';
import { createReceiverProcessHost } from '../../lib/host/reception/receiver-process.js';
import type { Accounts } from '../account.js';
import type { Ground } from '../ground.js';
import type { Storage } from '../storage.js';

export interface ReceiverNeeds {
  ground: Ground;
  accounts: Accounts;
  storage: Storage;
  // Built later.
  openclaw: {
    /**
     * Narrowed to the status, so this part can't start an installation by way of this type.
     */
    readonly integration: { execute(input: { action: 'status' }): Promise<Readonly<Record<string, unknown>>> };
  };
  sources: { readonly collections: ReceiverDependencies['collections'] };
  runtimes: {
    readonly access: {
      detect(): Promise<unknown>;
      receiving: ReceiverDependencies['currentReceivingAgents'];
    };
    summary(runtimes: ProfileView['runtimes']): Promise<RuntimeRow[]>;
  };
  router: { api: ServiceCall; backgroundApi: ServiceCall };
  coordination: { lifecycle: Pick<OperationLifecycle, 'drainReceiver'> };
  desktop: { updateTray(): void; showWindow(): void; nativeText(text: string): string };
}

/**
 * The two parts that `composeReception` makes itself and adds to what it was given.
 */
interface OwnNeeds extends ReceiverNeeds {
  signalReception: ReceiverDependencies['signalReception'];
  notifications: ReceiverDependencies['notifications'];
}

/** The Bridge: the program that delivers feedback, as a running receiver and as single commands. */
export function composeReceiver(needs: OwnNeeds) {
  const { ground, accounts, storage, openclaw, sources, runtimes, router, coordination, desktop } = needs;
  const { app, build, places, environments, operations, publish, log } = ground;
  const { account, session, contexts } = accounts;
  // Looks up `router.api` at each call. Taking the function out of `router` here would read it
  // during composition, before the router is built.
  const api: ServiceCall = (...call) => router.api(...call);
  const version = () => ground.metadata.version;

  // `capabilities` and `reception` refer to the receiver declared below, so they may be called
  // only once it exists.
  const configuration = createReceiverConfiguration({
    captureContext: () => contexts.capture(),
    capabilities: () => receiver.deviceCapabilities,
    reception: () => receiver,
    host: createReceiverConfigurationHost({
      file: places.bridgeFile,
      node: () => app.executable,
      helper: places.runtimeDriver,
    }),
    detectAgent: () => runtimes.access.detect(),
  });
  const receiver: Receiver = createReceiverService({
    account,
    loginSession: session,
    updateProfile: account.update,
    requireProfile: account.require,
    gate: {
      // Read at the moment of the question; a plain value would keep the state from composition.
      busy: () => operations.connectionBusy,
      callbacksBusy: () => operations.activeRegistrations > 0,
      quitting: ground.leaving,
    },
    api,
    maintenance: accounts.maintenance,
    maintenanceActive: accounts.maintenanceActive,
    // False without a profile, because undefined doesn't equal the official address.
    officialService: () => ground.profile()?.baseURL === build.officialURL,
    searchPathKnown: (again) => environments.shellAnswer(again ? 2 : 1),
    runtimeSummary: (records) => runtimes.summary(records),
    agentIntegration: (input) => openclaw.integration.execute(input),
    currentReceivingAgents: (capabilities) => runtimes.access.receiving(capabilities),
    deviceRoute: accounts.routes.ensure,
    // Takes `device` out of the request and passes its inner `device` on. The spread comes after
    // `statePath` and before `onError`, so the request can't replace the error handling.
    bindings: ({ device, ...request }) =>
      syncArtifactBindings({
        statePath: places.statePath(account.require()),
        device: device.device,
        ...request,
        // A failed match is logged instead of thrown, with the error reduced to its plugin code.
        onError: (error) => log('runtime', '产物关联核对失败，已保留本地记录', { error: pluginError(error) }),
      }),
    config: configuration,
    version,
    notifications: needs.notifications,
    collections: {
      // Wrapped because the collections belong to a part that is built later; the same holds for
      // the calls to `desktop` below.
      start: (capabilities) => sources.collections.start(capabilities),
      stop: () => sources.collections.stop(),
    },
    host: createReceiverProcessHost({
      binary: places.bridgeBinary,
      environment: environments.bridgeEnv,
      now: Date.now,
    }),
    pauseDevice: createDeviceStateClient({ request: accounts.request }).pause,
    updateTray: () => desktop.updateTray(),
    notifyReceiverChanged: () => publish('receiver.changed'),
    captureDomains: storage.maintenance.capture,
    publishHistoryPreview(bridge) {
      // A preview from a Bridge that has since been replaced or stopped is dropped, and during
      // maintenance none is announced.
      if (receiver.bridge === bridge && !accounts.maintenanceActive()) publish('events.changed');
    },
    reviewsChanged: (status) => publishReviewChanges(publish, status),
    log,
    notices: createDeliveryNotices({
      notices: ground.shell.notices,
      nativeText: (text) => desktop.nativeText(text),
      showWindow: () => desktop.showWindow(),
    }),
    signalReception: needs.signalReception,
    // Reserves the name `receiver-start` among the operations, so that starting the receiver is
    // visible to the other operations.
    reserveStart: () => operations.acquire('receiver-start'),
    now: Date.now,
  });

  const commands = createExecutionAdminHost({
    binary: places.bridgeBinary,
    // `check-session` asks OpenClaw.
    config: environments.afterShellAnswer(configuration),
    env: environments.bridgeEnv,
    secrets: ground.secrets,
    log,
  });
  const admin = createExecutionAdmin({
    // Adds `file` to the captured context itself instead of copying it, so members that a spread
    // would lose, such as inherited ones, stay.
    captureContext: () => Object.assign(contexts.capture(), { file: places.bridgeFile() }),
    host: commands,
    receiver: {
      // Decides which way a task is settled; `resolve` below relies on a Bridge being there.
      running: () => receiver.bridge !== null,
      stop: (lease) => coordination.lifecycle.drainReceiver(lease),
      // To be called only while `running` says true, as the `!` doesn't check. After `stop` there
      // is no Bridge to ask, and the work belongs to `commands`.
      resolve: (task, action) => receiver.bridge!.confirmResolution(task, action),
    },
    remote: api,
    // Records in the profile that delivery uses version 1, under the guard of the context in which
    // the migration began.
    saveDelivery: ({ assertCurrent }) =>
      account.update((profile) => ({ ...profile, dispatchVersion: 1 }), assertCurrent),
    version,
    // Runs under the name given by the admin part, so its changes take their place among the other
    // operations.
    withChange: (name, task) => operations.run(name, {}, task),
  });
  let bridgeVersion = '';

  accounts.follow({
    connecting: receiver.clearCapabilities,
    // The arrow keeps whatever the event passes from reaching `resetLogin` as its flag; `cleared`
    // sets that flag on purpose.
    connected: () => receiver.resetLogin(),
    cleared() {
      receiver.reportError('');
      receiver.resetLogin(true);
    },
    // Shows that a login is needed but leaves the login state alone, which the next `connected` or
    // `cleared` resets.
    invalidated: () => receiver.reportError('login_required'),
  });

  return {
    receiver,
    commands,
    admin,
    /** Settles what is queued for a deleted binding, in the running Bridge or by a command. */
    async fenceDeletion(binding: string, context: Omit<DomainContext, 'fence'>) {
      // `assertCurrent` runs before either way is chosen, so nothing is settled for an account
      // that has been left. The command gets it too, since it still has to start.
      const { device, partition, statePath, assertCurrent } = context;
      assertCurrent();
      // A running Bridge settles the binding itself, and no command is started beside it. Without
      // one, the command works on the queue file of this partition.
      if (receiver.bridge) return receiver.bridge.confirmResolution(binding, 'delete-relationship');
      const queue = queueFile(statePath, partition);
      return commands.fenceDeletion({
        file: places.bridgeFile(),
        queue,
        id: binding,
        device,
        partition,
        assertCurrent,
      });
    },
    async readVersion() {
      // A failing command is logged and gives an empty version, so a caller that waits for
      // `readVersion` isn't stopped by it.
      bridgeVersion = await commands.version().catch((error: unknown) => {
        void log('bridge', '无法读取 Bridge 版本', { error: codeOf(error) });
        return '';
      });
    },
    // A getter, because `readVersion` replaces the variable later; the status of the reception
    // reads it anew each time.
    get version() {
      return bridgeVersion;
    },
  };
}
