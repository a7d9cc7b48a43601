/*
 * Composes everything about the account: its stored files, the session with the service, sign-in,
 * preferences and the status shown in the window. A call for the current account goes through
 * `authenticatedRequest` to the client, which checks that the account is usable, and from there to
 * the hosted service's `request`. A connect, from the page or from the browser sign-in, passes the
 * local `connect` and then the account service, whose changes come back through `changed` to the
 * tray, the window and the login retries. Many functions here use constants declared further down,
 * so they may run only after composition has ended.
 */
import { randomBytes } from 'node:crypto';
import type { RequestHandlers } from '../window-bridge/registry.js';
import { createAccountContexts } from '../lib/application/account/account-context.js';
import { createAccountOverview } from '../lib/application/account/account-overview.js';
import { createAccountService } from '../lib/application/account/account-session.js';
import { createLoginRetries } from '../lib/application/account/login-retries.js';
import { createPreferencesService, type PreferencesService } from '../lib/application/account/preferences.js';
import { createAccountAvatar } from '../lib/clients/account/account-avatar.js';
import { createDeviceStateClient } from '../lib/clients/account/device-state.js';
import { createTavirnClient } from '../lib/clients/tavirn.js';
import type { AccountService, ServiceCall } from '../lib/contracts/account.js';
import type { DesktopStatus } from '../lib/contracts/desktop-status.js';
import { codeOf, Failure } from '../lib/contracts/failure.js';
import type { OperationLifecycle } from '../lib/contracts/operations.js';
import type { DisplayLocale, ProfileView } from '../lib/contracts/profile.js';
import { partition } from '../lib/domain/account/account-scope.js';
import { createAccountFiles } from '../lib/host/account/account-files.js';
import { createPreferencesStorage } from '../lib/host/account/preferences-file.js';
import { readLoginItem, setLoginItem } from '../lib/host/desktop/login-item.js';
import { cancelledBy } from '../lib/infrastructure/http.js';
import { composeHostedService } from './account/hosted-service.js';
import { createAccountLifecycle } from './account/lifecycle.js';
import { composeSignIn } from './account/sign-in.js';
import type { Ground } from './ground.js';
import { applicationIdentifier } from './ground/build.js';
import { later } from './later.js';

/**
 * Names just what this part uses of the others, not their full types. The readonly members change
 * while the application runs, so they have to be read anew at each use.
 */
interface Dependencies {
  ground: Ground;
  // Built later.
  storage: { readonly blocked: boolean; resetLocalFiles(owner: ProfileView): Promise<void> };
  reception: {
    readonly capabilities: Record<string, unknown> | null;
    stop(remember: boolean): Promise<unknown>;
    syncReminderLocale(value: DisplayLocale, guard: () => void): Promise<void>;
  };
  /**
   * Preferences call the service through `api`, the account overview through `backgroundApi`.
   */
  router: { api: ServiceCall; backgroundApi: ServiceCall };
  coordination: {
    lifecycle: OperationLifecycle & { resumeWork(): void };
    canProbe(): boolean;
    currentStatus(): DesktopStatus;
    refresh(options?: { updates: boolean }): Promise<unknown>;
    trigger(job: string): Promise<void>;
  };
  desktop: {
    started(): Promise<unknown>;
    updateTray(): void;
    showWindow(): void;
    relaunch(): void;
    clearWindowSession(owner: ProfileView | null): Promise<void>;
    readonly canReturnFromBrowser: boolean;
  };
}

/** The account, its service and its language. */
export function composeAccounts({ ground, storage, reception, router, coordination, desktop }: Dependencies) {
  // The five other parts don't exist yet while this function runs. That is why their methods are
  // wrapped, as in `() => desktop.updateTray()`: passing `desktop.updateTray` itself would read
  // the desktop too early.
  const { shell, app, build, places, operations, secureStorage, platform, log, publish, leaving } = ground;
  const busy = () => new Failure('connection_operation_in_progress');

  const hosted = composeHostedService({
    ground,
    // The profile is looked up at each call, so another account is noticed without composing
    // anything again. With no profile, the hosted service takes the official address as the
    // current one.
    profile: () => account.profile,
    cancelAuthorization: () => officialLogin.cancel(),
    stopReceiver: () => reception.stop(false),
    updateTray: () => desktop.updateTray(),
    maintenanceEnded: () => void coordination.trigger('status'),
  });
  const { request, maintenance, untilQuit } = hosted;

  // The account itself.
  const avatar = createAccountAvatar({ fetcher: shell.fetch });
  const files = createAccountFiles({
    root: places.root,
    secureStorage,
    reset: (owner) => storage.resetLocalFiles(owner),
    log,
    platform,
  });
  /** A read that may end early brings its own signal. Without one it belongs to a sign-in, which a quit lets finish. */
  const patience = (signal?: AbortSignal) => (signal ? untilQuit('reads', signal) : untilQuit('changes'));
  const deviceState = createDeviceStateClient({ request });
  // Runs after each change of the account or its login. The retries are told too, because a change
  // can make a planned retry needless or a new one necessary.
  const changed = () => {
    desktop.updateTray();
    publish('authorization.changed');
    loginRetries.changed();
  };
  const { lifecycle, follow } = createAccountLifecycle({
    ground,
    storage,
    reception,
    coordination,
    desktop,
    ...later({ account: () => account, officialLogin: () => officialLogin, routes: () => routes }),
    // Uses the profile of the moment of sending. With the patience for changes, a message sent as
    // the application quits still has up to 5000 ms to be confirmed.
    send: (endpoint, data) => authenticatedRequest(account.profile, endpoint, data, untilQuit('changes')),
    changed,
  });
  // The type is written out because the callbacks below lead back to `account` itself, and the
  // compiler couldn't infer it from them.
  const account: AccountService = createAccountService({
    files,
    // Sixteen random bytes, written as 32 hexadecimal characters.
    newDeviceId: () => randomBytes(16).toString('hex'),
    allowSelf: build.showServiceConfiguration,
    localQA: build.localQA,
    log,
    client: {
      validateOrigin: build.validateOrigin,
      // With a signal, the call ends when the caller gives up or as soon as a quit interrupts the
      // reads. Without one it may go on for up to 5000 ms after the interruption.
      capabilities: ({ baseURL, key, deviceId }, signal) =>
        request(baseURL, key, '/api/v1/capabilities', undefined, deviceId, cancelledBy(patience(signal))),
      summary: ({ baseURL, key }, signal) =>
        request(baseURL, key, '/api/v1/account', undefined, undefined, cancelledBy(patience(signal))),
      pauseDevice: (owner) => deviceState.pause(reception.capabilities, owner),
    },
    lifecycle,
    presentation: {
      changed,
      clearAvatar: () => avatar.set(''),
      clearSession: (owner, reset) => desktop.clearWindowSession(reset ? owner : null),
      // Refreshes first, so the caller gets the status after its change.
      async status() {
        await coordination.refresh({ updates: false });
        return coordination.currentStatus();
      },
      restart: () => desktop.relaunch(),
    },
  });
  const { session } = account;
  // Not every shell brings a keyring. Where there is one, a change made outside reaches the
  // account, and a failure in handling it is dropped here so that it doesn't become an unhandled
  // rejection.
  shell.keyring?.changed((change) => void account.keyringChanged(change).catch(() => {}));

  const loginRetries = createLoginRetries({
    session,
    // Asked again for each attempt, so a quit or a state that forbids probing also stops retries
    // that were already planned.
    allowed: () => coordination.canProbe() && !ground.leaving(),
    accepted: () => void coordination.trigger('status'),
  });
  // True only between loading a usable account and the first verdict on its login. Without a
  // profile, or with an account error, there is nothing to check.
  const loginChecking = () => Boolean(account.profile) && !account.error && !session.checked;
  // Doesn't reject: a failed check is swallowed, and during maintenance the service isn't asked at
  // all. The caller has to read the result from `session.state`.
  async function loginChecked() {
    if (loginChecking() && !hosted.maintenanceActive()) await session.ensure().catch(() => {});
  }

  /** The key of the latest connect, which a refusal may quote although no account has it. A shorter text is none. */
  let offeredKey: string | undefined;
  const connect: AccountService['connect'] = (baseURL, key, mode) => {
    // Set before the call, so it is already there when a refusal comes back. A key of 32
    // characters is kept, one of 31 makes it undefined, and so does anything that isn't text. The
    // value stays until the next connect.
    offeredKey = typeof key === 'string' && key.length >= 32 ? key : undefined;
    return account.connect(baseURL, key, mode);
  };
  const contexts = createAccountContexts({
    requireAccount: account.require,
    // The epoch, the revision and the signal are handed over as functions. A plain value would
    // stay at what it was during composition, and a changed account would go unnoticed.
    epoch: () => account.epoch,
    revision: () => session.state.revision,
    signal: () => account.signal,
    isCurrent: session.isCurrent,
  });
  const client = createTavirnClient({
    session,
    epoch: () => account.epoch,
    // The first reason that applies is the one reported: with storage blocked during a clearing,
    // the caller sees `storage_migration_failed`.
    assertAvailable() {
      if (storage.blocked) throw new Failure('storage_migration_failed');
      if (account.clearing) throw busy();
      if (account.error) throw new Failure(account.error);
    },
    send: request,
  });
  // The failed call isn't repeated here. The route is only dropped, and the caller still gets the
  // error.
  const authenticatedRequest: typeof client.request = async (...call) => {
    try {
      return await client.request(...call);
    } catch (error) {
      // The next call that needs one makes a new route.
      if (['device_route_required', 'device_route_revoked'].includes(codeOf(error))) routes.reset();
      throw error;
    }
  };

  // How it shows itself.
  const loginItem = () => ({ ...ground.surroundings, identifier: applicationIdentifier });
  const preferences: PreferencesService = createPreferencesService({
    account,
    storage: createPreferencesStorage(places.preferencesFile, log),
    system: {
      languages: () => app.preferredLanguages(),
      setLogin: (enabled) => setLoginItem(app, enabled, loginItem()),
      opensAtLogin: () => readLoginItem(app, loginItem()),
    },
    manageLoginItem: build.manageLoginItem,
    blocked: leaving,
    storageBlocked: () => storage.blocked,
    updateProfile: account.update,
    syncLocale: (...change) => reception.syncReminderLocale(...change),
    // At startup the stored login may not be checked yet, so the call waits for that first. It is
    // made whatever the check says, and the router's answer decides.
    async api(endpoint, data) {
      await loginChecked();
      return router.api(endpoint, data);
    },
    updateTray: () => desktop.updateTray(),
    log,
    changed: () => publish('preferences.changed'),
  });
  const overview = createAccountOverview({
    account,
    loginSession: session,
    api: (...call) => router.backgroundApi(...call),
    preferences,
    avatar,
  });

  // From here on, the functions above that mention `routes` and `officialLogin` have something to
  // read.
  const { routes, officialLogin } = composeSignIn({
    ground,
    account,
    preferences,
    interrupted: maintenance.interrupted,
    // The signal is made for each call because an interruption swaps in new controllers. One
    // signal kept from composition would stay aborted for every later call.
    fetcher: (...call) => cancelledBy(untilQuit('changes'))(...call),
    // Goes through the local `connect`, so a token from the browser is remembered as the offered
    // key as well.
    connect: (token) => connect(build.officialURL, token, 'official'),
    stopReceiver: () => reception.stop(false),
    showWindow: () => desktop.showWindow(),
    canReturnFromBrowser: () => desktop.canReturnFromBrowser,
  });

  function status() {
    const { profile } = account;
    const login = session.state;
    const checking = loginChecking();
    // A login still being checked counts as connected, so the window doesn't show a signed-out
    // state at startup. With a stored profile and no verdict, `connected` and `loginChecking` are
    // both true. If the service then can't be reached, `connected` is false and `loginCheckFailed`
    // true; if it refuses the login, `loginRequired` is true instead. The preferences are spread
    // last, so their fields would win over one of the same name.
    return {
      serviceStatus: hosted.isOfficial() ? maintenance.state() : null,
      connected: Boolean(profile) && !account.error && (login.connected || checking),
      loginChecking: checking,
      authorizationRevision: login.revision,
      changeScope: ground.changeScope(),
      accountScope: profile?.accountId ? partition(profile) : '',
      loginRequired: login.rejected,
      loginCheckFailed: session.checked && !login.connected && !login.rejected,
      internalConfiguration: build.showServiceConfiguration,
      credentialError: account.error,
      baseURL: profile?.baseURL,
      spaceId: profile?.spaceId,
      deviceId: profile?.deviceId,
      mode: profile?.mode,
      accountName: profile?.accountName,
      pairing: Boolean(officialLogin.current),
      authorizationCompleting: Boolean(officialLogin.current?.processing || officialLogin.current?.completing),
      authorizationError: officialLogin.error,
      onboardingComplete: profile?.onboardingComplete ?? false,
      setupPrepared: profile?.setupPrepared ?? false,
      notificationsReset: profile?.notificationsReset ?? false,
      ...preferences.snapshot(),
    };
  }

  return {
    account,
    session,
    contexts,
    /** Every call to a hosted service goes through here. */
    request,
    /** The same for the current account, behind its login and its fence. */
    authenticatedRequest,
    maintenance,
    maintenanceActive: hosted.maintenanceActive,
    officialLogin,
    routes,
    preferences,
    overview,
    follow,
    // Getters, because the profile, the revision, the epoch and the offered key change after
    // composition. Whoever copies one into a variable keeps the old value.
    get profile() {
      return account.profile;
    },
    get revision() {
      return session.state.revision;
    },
    get epoch() {
      return account.epoch;
    },
    get offeredKey() {
      return offeredKey;
    },
    untilQuit,
    /** Who is signed in, before the account is loaded. Null also while nobody can tell. */
    stored: () =>
      files.read().then(
        ({ profile }): ProfileView => profile,
        () => null,
      ),
    /** Resolves when the service has said whether the stored login holds, or couldn't be asked. */
    loginChecked,
    /** Gives up reading the stored account, and waiting for the service. */
    interrupt() {
      // Only asks the work to stop. Waiting until it has is the job of `drain`.
      files.cancelRead();
      hosted.interrupt();
    },
    /** Resolves when everything about the account, its rules, the preferences and the maintenance is on disk. */
    async drain() {
      // The account comes first, since its work calls the lifecycle and can still give that
      // something to finish.
      await account.drain();
      await lifecycle.drain();
      await preferences.drain();
      await hosted.drain();
    },
    startUp: {
      readCachedMaintenance: hosted.readCachedMaintenance,
      readingKeychain: files.readingKeychain,
    },
    status,
    requests: {
      recoverPreferences: preferences.load,
      // Runs as a named operation, so the coordinator knows of the write. Loading the preferences
      // again, just above, goes without one.
      preferences: (patch) => operations.run('preferences-write', {}, () => preferences.change(patch)),
      async recoverCredentials(input) {
        const result = await account.recover(input);
        // After a restart answer the refresh is skipped; otherwise the status is brought up to
        // date before the window gets its reply.
        if (!('restarting' in result)) await coordination.refresh({ updates: false });
        return result;
      },
      account: overview.read,
      // The avatar is fetched by revision, so it goes with the present login. While nobody is
      // connected the answer is empty and the avatar isn't asked for.
      async accountAvatar() {
        const { connected, revision } = session.state;
        return connected ? avatar.get(revision) : '';
      },
      // Whatever else the page sends: only the browser sign-in connects an official account.
      connect: (baseURL, key) => connect(baseURL, key),
      disconnect: () => account.forget() as Promise<DesktopStatus>,
      async clearCredentials(input) {
        // Only a literal `true` confirms; a missing input or a text such as "true" is refused.
        if (input?.confirm !== true) throw new Failure('credentials_confirmation_required');
        // The user agreed to what the window showed, not to the next account's.
        const { authorization_revision: shown = session.state.revision } = input;
        // If the window showed revision 4 and the session is now at 5, nothing is cleared. A
        // request without a revision takes the current one and so passes this test.
        if (shown !== session.state.revision) throw new Failure('selected_service_or_space_changed');
        return account.forget(true) as Promise<DesktopStatus>;
      },
      official: officialLogin.execute,
    } satisfies Partial<RequestHandlers>,
  };
}

/**
 * Derived from what the function returns, so a new member above is at once visible to the parts
 * that use this type.
 */
export type Accounts = ReturnType<typeof composeAccounts>;
