/*
 * Connects the account service to the rest of the application through two groups of callbacks. The
 * `lifecycle` group decides whether an account operation may begin and, when the account is
 * loaded, connected, cleared or refused, resets whatever other services still hold about it. The
 * `presentation` group brings the tray, the avatar, the window's session and the status up to
 * date. Nothing is stored here: each callback asks the services for their present state when it is
 * called.
 */
import type { AccountServiceDeps } from '../lib/application/account/account-session.js';
import type { BackgroundLifecycle } from '../lib/application/coordination/background-lifecycle.js';
import type { createDataMaintenance } from '../lib/application/storage/data-maintenance.js';
import type { createDeviceRoutes } from '../lib/application/account/device-routes.js';
import type { MainWindow } from '../lib/application/desktop/main-window.js';
import type { LogPages } from '../lib/application/diagnostics/log-pages.js';
import type { createOfficialAuthorization } from '../lib/application/account/official-authorization.js';
import type { StatusProbes } from '../lib/application/status/status-probes.js';
import type { AccountAvatar } from '../lib/clients/account-avatar.js';
import type { AccountService } from '../lib/contracts/account.js';
import type { PublishChange } from '../lib/contracts/app-change.js';
import type { DesktopStatus } from '../lib/contracts/desktop-status.js';
import { codeOf, Failure } from '../lib/contracts/failure.js';
import type { Log } from '../lib/contracts/log.js';
import type { OperationCoordinator, OperationLifecycle } from '../lib/contracts/operations.js';
import * as standIn from '../stand-ins/index.js';
import { clearWindowSession } from './window-session.js';

/**
 * Parameters are checked in reverse, so `never[]` accepts a factory with any arguments. Only its
 * result matters here.
 */
type Built<Factory extends (...args: never[]) => unknown> = ReturnType<Factory>;

interface Services {
  /**
   * The hooks are handed to the account service themselves, so they ask for no more of it than
   * whether it is being cleared.
   */
  account: Pick<AccountService, 'clearing'>;
  agentAccess: Built<typeof standIn.createAgentAccess>;
  avatar: AccountAvatar;
  background: BackgroundLifecycle;
  dataMaintenance: Built<typeof createDataMaintenance>;
  lifecycle: OperationLifecycle & { resumeWork(): void };
  logPages: LogPages;
  mainWindow: MainWindow;
  officialLogin: Built<typeof createOfficialAuthorization>;
  openclawIntegration: Built<typeof standIn.createOpenClawIntegration>;
  operations: OperationCoordinator;
  quit: { relaunch(): void };
  receiver: standIn.Receiver;
  routes: Built<typeof createDeviceRoutes>;
  rules: Built<typeof standIn.createRulesService>;
  statusProbes: StatusProbes;
  clearConnectionChecks(): void;
  leaving(): boolean;
  status(): DesktopStatus;
  storageBlocked(): boolean;
  updateTray(): void;
  publish: PublishChange;
  log: Log;
}

/** What the rest of the application does when the account changes. */
export function createAccountHooks(services: Services): Pick<AccountServiceDeps, 'lifecycle' | 'presentation'> {
  // These are taken out once, when the hooks are created. Replacing one of them in `services`
  // afterwards would not reach the hooks.
  const { account, agentAccess, lifecycle, officialLogin, operations, receiver, rules, publish, log } = services;
  const busy = () => new Failure('connection_operation_in_progress');

  // Forgets what was learned for one agent. It doesn't choose another, so its callers also call
  // `agentAccess.select`.
  const forgetAgents = () => {
    services.openclawIntegration.reset();
    rules.reset();
  };

  const changed = () => {
    services.updateTray();
    publish('authorization.changed');
  };

  return {
    lifecycle: {
      reserve(kind) {
        // While a browser sign-in is starting, other account operations are refused. A connect is
        // let through, because that is how the sign-in ends.
        if (kind !== 'connect' && officialLogin.starting) throw busy();
        // The connect that ends a sign-in passes the admission that another drain has closed.
        const continuation = kind === 'connect' && Boolean(officialLogin.current?.completing);
        // The lease carries the kind in its name, for example `account-connect`.
        return lifecycle.reserve(`account-${kind}`, { continuation });
      },
      allowTrustedCallback: () => operations.drainingCallbacks,
      assertRecoverable() {
        // One registration under way is enough to refuse, as is any of the other three conditions.
        // The refusal is a thrown failure, so a caller that gets past this call may go on.
        const working = operations.connectionBusy || operations.activeRegistrations > 0;
        if (working || account.clearing || officialLogin.starting) throw busy();
      },
      storageBlocked: services.storageBlocked,
      quitting: services.leaving,
      cancelAuthorization: () => officialLogin.cancel(),
      startAuthorization: () => lifecycle.resumeWork(),
      resetCapabilities: () => receiver.clearCapabilities(),
      drainRules: () => rules.drain(),
      resetNotifications: standIn.resetReminders,
      // The owner may be null when no account is stored. Then the empty string is selected, as it
      // is for an owner without an agent. Data is captured only if the background work is already
      // running, and loading doesn't wait for it.
      loaded(owner) {
        services.clearConnectionChecks();
        agentAccess.select(owner?.agent ?? '');
        if (services.background.running) void services.dataMaintenance.capture();
      },
      // The scheduler starts with the release of the account's lease: beside it, the first jobs would find no room.
      connected(owner) {
        // Unlike `loaded`, this also drops the integration, the rules and the device routes, since
        // the new owner needn't be the one they were made for. The new agent is selected after the
        // old one's state is gone.
        services.clearConnectionChecks();
        forgetAgents();
        services.routes.reset();
        agentAccess.select(owner.agent ?? '');
        receiver.resetLogin(false);
      },
      // The account stays: connection checks, routes and the receiver's login are left as they
      // are.
      resetAgent() {
        agentAccess.select('');
        forgetAgents();
      },
      // Errors of the sign-in and the receiver go as well, or they would still be shown for an
      // account that is no longer there.
      cleared() {
        services.clearConnectionChecks();
        agentAccess.select('');
        officialLogin.clearError();
        receiver.reportError('');
        forgetAgents();
        receiver.resetLogin(true);
      },
      // The error is set before `changed`, so the tray and the listeners already find
      // `login_required` when they look. The receiver is stopped last and not awaited, so a slow
      // stop doesn't hold up the notice.
      invalidated() {
        services.clearConnectionChecks();
        rules.reset();
        receiver.reportError('login_required');
        changed();
        // The log gets the code alone, not the error's text.
        receiver.stop(false).catch((error: unknown) => void log('runtime', codeOf(error), { error: codeOf(error) }));
      },
    },
    presentation: {
      changed,
      clearAvatar: () => services.avatar.set(''),
      // The owner is passed on only for a reset; otherwise the window's session is cleared with
      // null.
      async clearSession(owner, reset) {
        services.logPages.clear();
        await clearWindowSession(services.mainWindow.current(), reset ? owner : null);
      },
      // The probes run first, so that the answer shows the state after the change and not what was
      // known before it.
      async status() {
        await services.statusProbes.refresh({ updates: false });
        return services.status();
      },
      restart: () => services.quit.relaunch(),
    },
  };
}
