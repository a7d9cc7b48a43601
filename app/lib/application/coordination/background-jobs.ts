/*
 * Decides when background work may run, lists the recurring jobs with their intervals, and reacts
 * to changes between the turns. The guards build on each other, from being logged in to being
 * ready for service, and are asked anew at each use, so they need live objects and not copied
 * values. Some jobs are wrapped in such a guard, while others call their service directly. The
 * change listener keeps one memory, the agents last seen, to ignore repeated messages.
 */
import type { AccountService, LoginSession } from '../../contracts/account.js';
import type { AppChange } from '../../contracts/app-change.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import type { OperationCoordinator } from '../../contracts/operations.js';
import type { BackgroundService, Job, JobContext } from './background-lifecycle.js';

interface BackgroundGuardsDependencies {
  account: Pick<AccountService, 'profile' | 'error' | 'clearing'>;
  loginSession: Pick<LoginSession, 'state'>;
  operations: Pick<OperationCoordinator, 'connectionBusy' | 'admissionClosed' | 'activeRegistrations'>;
  /** An official browser sign-in is under way. */
  signingIn(): boolean;
  maintenanceActive(): boolean;
  quitRequested(): boolean;
  changeScope(): string;
  platform: string;
}

/** When background work may run. Its services check again at each of their own steps. */
export function createBackgroundGuards(deps: BackgroundGuardsDependencies) {
  // Keep these as objects: taking `profile` or `clearing` out of `account` here would freeze their
  // values.
  const { account, loginSession, operations } = deps;
  // A running change of the connection counts as not logged in, even while the session still says
  // connected.
  const loggedIn = () => loginSession.state.connected && !operations.connectionBusy;
  const accountReady = () => account.profile !== null && loggedIn() && !deps.quitRequested();
  // Adds to a ready account that its data is not being cleared and no maintenance runs. Several
  // guards below share this step, so a condition added here reaches them too.
  const serviceReady = () => accountReady() && !account.clearing && !deps.maintenanceActive();
  const canAuthorizePlatforms = () => serviceReady() && operations.activeRegistrations === 0;

  return {
    canReadAccount: loggedIn,
    canPrepareNotifications: accountReady,
    // False on other platforms than macOS. A paused profile stops this, but not the preparation of
    // notification settings.
    canReadDeviceNotifications: () => deps.platform === 'darwin' && accountReady() && !account.profile?.paused,
    canMaintainData: () => serviceReady() && Boolean(account.profile?.deviceId),
    canAuthorizePlatforms,
    canPrepareSetup() {
      // Once the profile says that the set-up is prepared, this stays false whatever the agents
      // are.
      if (!canAuthorizePlatforms() || account.profile?.setupPrepared) return false;
      const { integration, runtimes = {} } = account.profile ?? {};
      // A runtime counts unless it is switched off: `{ enabled: undefined }` is enough, `{
      // enabled: false }` is not. Without an integration or runtimes there is nothing to prepare.
      return Boolean(integration?.installed) || Object.values(runtimes).some(({ enabled }) => enabled !== false);
    },
    // Asks for neither a login nor a profile, so a signed-out computer can still be probed.
    canProbe: () =>
      !deps.maintenanceActive() &&
      !account.error &&
      !deps.signingIn() &&
      !account.clearing &&
      !operations.admissionClosed,
    /** Empty while no signals may be received. */
    receptionScope: () => (serviceReady() && !account.profile?.paused ? deps.changeScope() : ''),
  };
}

/**
 * Derived from the returned object, so a new guard becomes part of the type by itself.
 */
export type BackgroundGuards = ReturnType<typeof createBackgroundGuards>;

export interface BackgroundJobsDependencies {
  guards: BackgroundGuards;
  statusProbes: { refresh(): unknown };
  accountOverview: { refresh(): unknown };
  /** Of the application. Most builds don't check by themselves. */
  checkForUpdates(): void;
  log: { prune(): unknown };
  /** What agents have of the application, as it was when they were connected. */
  agentScripts: { renew(): unknown };
  dataMaintenance: { capture(): unknown; cleanupRoutes(): unknown };
  receiveDeviceNotifications(context: JobContext): unknown;
  notificationSettings: { prepare(): unknown };
  receiver: { checkDevice(): unknown; tick(): unknown; startLocalCollection(): void };
  bindingMaintenance(): unknown;
  signalReception: { refresh(): unknown };
  agentAccess: { refreshVerifiedRoutes(): unknown };
  maintenance: { check(): unknown };
}

/**
 * Intervals are in milliseconds; `5 * minute` gives 300,000.
 */
const second = 1000;
const minute = 60 * second;

export function backgroundJobs(deps: BackgroundJobsDependencies) {
  const { guards, dataMaintenance, receiver } = deps;
  // The guard is asked at each run and not when the table is built. A run that isn't allowed does
  // nothing, and the next turn asks again.
  const when = (allowed: () => boolean, run: Job['run']): Job['run'] => {
    return (context) => (allowed() ? run(context) : undefined);
  };
  return {
    status: { interval: 30 * second, immediate: true, run: () => deps.statusProbes.refresh() },
    accountSummary: {
      interval: 5 * minute,
      immediate: true,
      run: when(guards.canReadAccount, () => deps.accountOverview.refresh()),
    },
    updates: { interval: minute, run: () => deps.checkForUpdates() },
    logCleanup: { interval: 60 * minute, run: () => deps.log.prune() },
    agentScripts: { interval: 60 * minute, immediate: true, run: () => deps.agentScripts.renew() },
    facts: { interval: 3 * second, immediate: true, run: () => dataMaintenance.capture() },
    deviceNotifications: {
      interval: 10 * second,
      run: when(guards.canReadDeviceNotifications, (context) => deps.receiveDeviceNotifications(context)),
    },
    notificationSettings: {
      interval: 3 * second,
      immediate: true,
      run: when(guards.canPrepareNotifications, () => deps.notificationSettings.prepare()),
    },
    deletedRoutes: { interval: 30 * second, run: () => dataMaintenance.cleanupRoutes() },
    device: { interval: 5 * minute, run: () => receiver.checkDevice() },
    bindings: { interval: 30 * second, run: () => deps.bindingMaintenance() },
    reconnect: {
      interval: second,
      async run() {
        // Not awaited, so a slow or failing refresh doesn't hold up the steps below.
        refreshQuietly(deps.signalReception);
        // Awaited before the receiver's turn, which thus starts after the routes were refreshed. A
        // rejection here ends this run before the receiver ticks.
        await deps.agentAccess.refreshVerifiedRoutes();
        await receiver.tick();
        // Whatever ended the watch of a platform, it goes on as soon as it may.
        receiver.startLocalCollection();
      },
    },
    maintenance: { interval: minute, run: () => deps.maintenance.check() },
  } satisfies Record<string, Job>;
}

interface BackgroundServicesDependencies {
  feishuAuthorization: BackgroundService;
  larkAuthorization: BackgroundService;
  setupPreparation: BackgroundService;
  signalReception: BackgroundService;
  dataMaintenance: { drain(): unknown };
}

/**
 * The last entry has nothing to start. It is there so that stopping the services also drains the
 * data maintenance.
 */
export function backgroundServices(deps: BackgroundServicesDependencies): BackgroundService[] {
  return [
    deps.feishuAuthorization,
    deps.larkAuthorization,
    deps.setupPreparation,
    deps.signalReception,
    { start() {}, stop: () => deps.dataMaintenance.drain() },
  ];
}

/** Nobody waits for it, and it shows its failures itself. */
function refreshQuietly(reception: { refresh(catchUp?: boolean): unknown }, catchUp?: boolean) {
  // `Promise.resolve` also accepts a refresh that returns no promise. Only a rejection is
  // absorbed; an error thrown directly by the call still reaches the caller.
  Promise.resolve(reception.refresh(catchUp)).catch(() => {});
}

interface ChangeReactionsDependencies {
  account: Pick<AccountService, 'profile'>;
  changeScope(): string;
  statusProbes: { snapshot(): { runtimes: readonly Pick<RuntimeRow, 'runtime' | 'ready' | 'enabled'>[] } };
  signalReception: { refresh(catchUp?: boolean): unknown };
  forgetSignalCapabilities(): void;
  setupPreparation: { reconcile(): Promise<unknown> };
}

/** The change listener that keeps signal reception and the set-up in step with the account. */
export function createChangeReactions(deps: ChangeReactionsDependencies) {
  const { account, signalReception } = deps;
  // Empty text never equals the JSON of a list, so the first message about agents always prepares
  // the set-up.
  let agentsSeen = '';

  // Failures are dropped here, as the listener has no caller who could use them.
  const prepareSetup = () => void deps.setupPreparation.reconcile().catch(() => {});

  /** The status probes publish every 30 seconds, mostly without news. */
  function agentsChanged() {
    // Without a profile both values are undefined, and the comparison still works.
    const { integration, openClawPaused } = account.profile ?? {};
    const runtimes = deps.statusProbes
      .snapshot()
      .runtimes.map(({ runtime, ready, enabled }) => [runtime, ready, enabled]);
    // For example `["scope",true,null,[["codex",false,true]]]`; an undefined value is written as
    // null. When `ready` turns true the text differs and counts as a change, and so does another
    // order of the runtimes.
    const agents = JSON.stringify([deps.changeScope(), integration?.installed, openClawPaused, runtimes]);
    const changed = agents !== agentsSeen;
    // Stored before the set-up is prepared, so a failed preparation isn't repeated by the same
    // status. It takes a difference in the agents or one of the other changes below.
    agentsSeen = agents;
    return changed;
  }

  // Types without a case are ignored.
  return ({ type }: Pick<AppChange, 'type'>) => {
    switch (type) {
      case 'authorization.changed':
        refreshQuietly(signalReception);
        return prepareSetup();
      case 'operation.changed':
      case 'receiver.changed':
        return refreshQuietly(signalReception);
      case 'connections.changed':
        // Comes before the refresh, so that reception doesn't start from what was known of the old
        // connections.
        deps.forgetSignalCapabilities();
        refreshQuietly(signalReception, true);
        return prepareSetup();
      case 'rules.changed':
        return prepareSetup();
      case 'agents.changed':
        if (agentsChanged()) prepareSetup();
    }
  };
}
