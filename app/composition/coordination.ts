/*
 * Joins the composed parts into one scheduler, one operation lifecycle and one status. The guards
 * decide from the account, the sign-in and the running operations what may run. The probes look at
 * the agents and report changes to the tray and the window. The lifecycle has the background and
 * the receiver to stop for an exclusive operation, and resumes both unless the application is
 * leaving. currentStatus gathers the parts' own statuses, or a much shorter answer during
 * maintenance.
 */
import type { RequestHandlers } from '../window-bridge/registry.js';
import {
  backgroundJobs,
  backgroundServices,
  createBackgroundGuards,
  createChangeReactions,
} from '../lib/application/coordination/background-jobs.js';
import { createBackgroundLifecycle } from '../lib/application/coordination/background-lifecycle.js';
import { createOperationLifecycle } from '../lib/application/coordination/operation-lifecycle.js';
import { createStatusProbes } from '../lib/application/coordination/status-probes.js';
import type { DesktopStatus, FullStatus } from '../lib/contracts/desktop-status.js';
import { pluginError } from '../lib/domain/openclaw/plugin-errors.js';
import type { Accounts } from './account.js';
import type { Artifacts } from './artifacts.js';
import type { Ground } from './ground.js';
import { joined } from './joined.js';
import type { OpenClaw } from './openclaw.js';
import type { Reception } from './reception.js';
import type { Runtimes } from './runtimes.js';
import type { Sources } from './sources.js';
import type { Storage } from './storage.js';

/**
 * The fields of the full status that the desktop has to supply. Taken from FullStatus, so a
 * changed field there shows up here as a type error.
 */
type DesktopPart = Pick<
  FullStatus,
  'platform' | 'helpURL' | 'version' | 'quitting' | 'updateAvailable' | 'registration'
>;

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  storage: Storage;
  artifacts: Artifacts;
  reception: Reception;
  openclaw: OpenClaw;
  sources: Sources;
  runtimes: Runtimes;
  // Built later.
  desktop: { status(): DesktopPart; updateTray(): void; checkForUpdates(): void };
}

/** What runs, when it may run, and what the window is told of it all. */
export function composeCoordination(needs: Dependencies) {
  const { ground, accounts, storage, artifacts, reception, openclaw, sources, runtimes, desktop } = needs;
  const { operations, publish, log, changeScope } = ground;
  const { account, session, maintenanceActive, officialLogin } = accounts;
  const { receiver, signals, setup } = reception;

  const guards = createBackgroundGuards({
    account,
    loginSession: session,
    operations,
    signingIn: () => Boolean(officialLogin.current),
    maintenanceActive,
    quitRequested: ground.quitRequested,
    changeScope,
    platform: ground.platform,
  });
  const probes = createStatusProbes({
    account,
    loginSession: session,
    runtimeSummary: runtimes.summary,
    pluginUpdates: openclaw.updates,
    nativeUpdates: runtimes.updates,
    accountBinding: ground.accountBinding,
    eligible: guards.canProbe,
    // There may be no operation at all, which counts as not running.
    installationRunning: () => Boolean(openclaw.integration.operation()?.running),
    inspectAgent: openclaw.inspect,
    // Uses probes inside its own initializer, so it may run only after createStatusProbes has
    // returned; a call during construction would throw a ReferenceError.
    changed() {
      runtimes.access.noticeReady(probes.snapshot().runtimes);
      desktop.updateTray();
      publish('agents.changed');
    },
  });
  const background = createBackgroundLifecycle({
    scope: changeScope,
    report: (task, error) => void log('runtime', '后台任务未完成', { task, error: pluginError(error) }),
    services: backgroundServices({
      feishuAuthorization: sources.feishu.apps.feishu,
      larkAuthorization: sources.feishu.apps.lark,
      setupPreparation: setup,
      signalReception: signals,
      dataMaintenance: storage.maintenance,
    }),
    jobs: backgroundJobs({
      guards,
      statusProbes: probes,
      accountOverview: accounts.overview,
      // The desktop is built later, so its function is looked up when the job runs.
      checkForUpdates: () => desktop.checkForUpdates(),
      log: { prune: () => Promise.all([log.prune(), runtimes.prune()]) },
      agentScripts: runtimes,
      dataMaintenance: storage.maintenance,
      receiveDeviceNotifications: reception.receiveDeviceNotifications,
      notificationSettings: reception.reminders,
      receiver,
      bindingMaintenance: artifacts.maintainBindings,
      signalReception: signals,
      agentAccess: runtimes.access,
      maintenance: accounts.maintenance,
    }),
  });
  const lifecycle = createOperationLifecycle({
    operations,
    authorization: officialLogin,
    background,
    receiver: { stop: () => receiver.stop(false) },
    writers: accounts.drain,
    // Without this, an operation that ends during the quit would start the background again.
    canResume: () => !ground.leaving(),
    // The counterpart to stopping: the scheduler first, then the receiver.
    resume() {
      background.start();
      receiver.resume();
    },
  });
  ground.subscribe(
    createChangeReactions({
      account,
      changeScope,
      statusProbes: probes,
      signalReception: signals,
      forgetSignalCapabilities: reception.forgetSignalCapabilities,
      setupPreparation: setup,
    }),
  );
  // The agent has been chosen by now: the parts that follow the account do it in the order in which they were built.
  accounts.follow({ loaded: () => void (background.running && storage.maintenance.capture()) });

  /** Reads everything anew; nothing here starts any work. */
  function currentStatus(): DesktopStatus {
    // During maintenance the parts aren't asked at all. The answer holds just the service status
    // and the preferences, so a reader can't count on the fields of FullStatus.
    if (maintenanceActive()) {
      return { serviceStatus: accounts.maintenance.state(), ...accounts.preferences.snapshot() };
    }
    // One snapshot serves both the runtimes field and runtimes.status, so the two agree within an
    // answer.
    const { runtimes: rows } = probes.snapshot();
    return joined(
      { runtimes: rows },
      accounts.status(),
      storage.status(),
      reception.status(),
      openclaw.status(),
      sources.status(),
      runtimes.status(rows),
      desktop.status(),
    ) satisfies FullStatus;
  }

  return {
    lifecycle,
    trigger: background.trigger,
    // A getter, so that each reader gets the signal the background holds now; a copied value would
    // stay at the one from composition.
    get backgroundSignal() {
      return background.signal;
    },
    refresh: probes.refresh,
    /** Whoever connects an agent has done so, also if the status can't be read right now. */
    async notifyAgentConnectionsChanged() {
      // A failed refresh is dropped so that the event below still goes out. A refresh that finds a
      // change publishes the same event through changed, so listeners must cope with hearing it
      // twice.
      await probes.refresh({ updates: false }).catch(() => {});
      ground.publish('agents.changed');
    },
    canProbe: guards.canProbe,
    canMaintainData: guards.canMaintainData,
    canPrepareSetup: guards.canPrepareSetup,
    canAuthorizePlatforms: guards.canAuthorizePlatforms,
    receptionScope: guards.receptionScope,
    currentStatus,
    requests: {
      status: currentStatus,
      async refreshStatus() {
        // Comes before the refresh, so that the probes run after the doubt has been raised.
        openclaw.integration.doubt();
        // Both finish before the status is read. A failed session check is ignored, since the
        // status can be shown without it, but a failed probe refresh rejects the request.
        await Promise.all([probes.refresh(), session.ensure().catch(() => {})]);
        return currentStatus();
      },
    } satisfies Partial<RequestHandlers>,
  };
}

export type Coordination = ReturnType<typeof composeCoordination>;
