import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { createChangeForwarder } from './bridge/forwarder.js';
import { registerDesktopIpc } from './bridge/registry.js';
import { createAccountHooks } from './composition/account-hooks.js';
import { applicationIdentifier, readBuild } from './composition/build.js';
import { createDomainContexts } from './composition/domain-context.js';
import { later } from './composition/later.js';
import { createLocations } from './composition/locations.js';
import { secretsOf } from './composition/secrets.js';
import { createServiceCall } from './composition/service-call.js';
import { createServiceRequest } from './composition/service-request.js';
import { createStartUp } from './composition/start-up.js';
import { processSurroundings } from './composition/surroundings.js';
import { createWindowRequests } from './composition/window-requests.js';
import { createAccountContexts } from './lib/application/account/account-context.js';
import { createAccountOverview } from './lib/application/account/account-overview.js';
import { createAccountService } from './lib/application/account/account-session.js';
import {
  backgroundJobs,
  backgroundServices,
  createBackgroundGuards,
  createChangeReactions,
} from './lib/application/coordination/background-jobs.js';
import {
  createBackgroundLifecycle,
  type BackgroundLifecycle,
} from './lib/application/coordination/background-lifecycle.js';
import {
  createChangeNotifications,
  publishCaptureChanges,
} from './lib/application/coordination/change-notifications.js';
import { createConnectionsService } from './lib/application/account/connections.js';
import { createDataMaintenance } from './lib/application/storage/data-maintenance.js';
import { createAuthorizationReturn } from './lib/application/desktop/authorization-return.js';
import { applicationImage } from './lib/application/desktop/images.js';
import { createMainWindow } from './lib/application/desktop/main-window.js';
import { createOutsideLinks } from './lib/application/desktop/outside-links.js';
import { createShares } from './lib/application/desktop/shares.js';
import { createTray } from './lib/application/desktop/tray.js';
import { createDeviceRoutes } from './lib/application/account/device-routes.js';
import { createDiagnosticsService } from './lib/application/diagnostics/diagnostics.js';
import { createHistoryClearing } from './lib/application/storage/history-clearing.js';
import { createDomainIngestion } from './lib/application/storage/ingestion/domain-ingestion.js';
import { createLogPages } from './lib/application/diagnostics/log-pages.js';
import { createOfficialAuthorization } from './lib/application/account/official-authorization.js';
import {
  createOperationCoordinator,
  desktopOperationPolicy,
} from './lib/application/coordination/operation-coordinator.js';
import { createOperationLifecycle } from './lib/application/coordination/operation-lifecycle.js';
import { createPreferencesService, type PreferencesService } from './lib/application/preferences.js';
import { createQuitSequence } from './lib/application/coordination/quit-sequence.js';
import { createMaintenanceReactions, createServiceMonitor } from './lib/application/account/service-monitor.js';
import { createStatusProbes, type StatusProbes } from './lib/application/status/status-probes.js';
import { createStatusQuery } from './lib/application/status/status-query.js';
import { createStorageRecovery, storageRecoveryCode } from './lib/application/storage/storage-recovery.js';
import { createUpdates, type Updates } from './lib/application/updates/updates.js';
import { createWindowPresence } from './lib/application/desktop/window-presence.js';
import { createAccountAvatar } from './lib/clients/account-avatar.js';
import { createDeviceStateClient } from './lib/clients/device-state.js';
import { createOfficialAuthorizationClient, createServiceMaintenanceClient } from './lib/clients/official.js';
import { createTavirnClient } from './lib/clients/tavirn.js';
import type { AccountService, ServiceCall } from './lib/contracts/account.js';
import { codeOf, Failure } from './lib/contracts/failure.js';
import type { ProfileView } from './lib/contracts/profile.js';
import { systemTimers } from './lib/contracts/time.js';
import { accountBinding } from './lib/domain/account/account-identity.js';
import { changeScope as scopeOf } from './lib/domain/account/account-scope.js';
import { authorizationRequestData, isAuthorizationReturn } from './lib/domain/account/authorization-return.js';
import { deviceSnapshot } from './lib/domain/account/setup-reset-view.js';
import { integrationReady } from './lib/domain/openclaw/integration.js';
import { pluginError } from './lib/domain/openclaw/plugin-errors.js';
import { resolveHelpURL } from './lib/domain/product.js';
import { redact } from './lib/domain/redact.js';
import { partition } from './lib/domain/account/service-address.js';
import { createAccountFiles } from './lib/host/account/account-files.js';
import { createSetupReset } from './lib/host/account/setup-reset.js';
import { createLogger, queryLogs } from './lib/host/activity-log.js';
import { scheduleAppRelaunch } from './lib/host/desktop/app-relaunch.js';
import { readApplicationMetadata, writeDiagnosticFile } from './lib/host/application-files.js';
import { authorizationProof, createAuthorizationListener } from './lib/host/account/authorization-listener.js';
import { createDeviceRouteStore } from './lib/host/account/device-route-store.js';
import { clearHistoryView } from './lib/host/journal/history-view.js';
import { setLoginItem } from './lib/host/desktop/login-item.js';
import { listenPluginSocket, type PluginServer } from './lib/host/openclaw/plugin-socket.js';
import { createPreferencesStorage } from './lib/host/preferences-file.js';
import { createSecureStorage } from './lib/host/secure-storage.js';
import { runStartupMigrations } from './lib/host/storage/startup-migrations.js';
import { agentsRepository } from './lib/repositories/agents-sqlite.js';
import { createArtifactRouting } from './lib/repositories/artifacts/artifact-routing.js';
import { eventsRepository } from './lib/repositories/events/events-sqlite.js';
import { createRelationsRepository } from './lib/repositories/relations/relations-sqlite.js';
import { clearStoredHistory, createAccountMigration } from './lib/repositories/storage/index.js';
import english from './locales/en.json' with { type: 'json' };
import { translate } from './locales/translation.js';
import type { Shell } from './shell/shell.js';
import * as standIn from './stand-ins/index.js';

/** The composition root: builds every service once, in order, and connects them. Nothing else happens here. */
export function createApplication(shell: Shell, surroundings = processSurroundings()) {
  const { app } = shell;
  const { platform, args } = surroundings;

  // Everything below may read these.
  const metadata = readApplicationMetadata(app.applicationFolder);
  const build = readBuild(app, metadata, surroundings);
  app.name = 'Tavirn';
  if (build.testData) app.dataFolder = build.testData;
  const profile = (): ProfileView | null => account.profile;
  const secrets = () => secretsOf(profile());
  const clean = (text: unknown) => redact(text, secrets());
  const places = createLocations(app, build.testData, profile);

  // Who the account is, and what may run for it now.
  const changeScope = () => scopeOf(profile(), account.session.state.revision, account.epoch);
  const binding = () => accountBinding(profile());
  const officialService = () => !profile() || profile()?.baseURL === build.officialURL;
  const maintenanceActive = () => officialService() && maintenance.state().phase === 'maintenance';
  const quitRequested = () => quit.quitRequested;
  const leaving = () => quit.quitRequested || quit.quitting;
  const canOpenAuthorizationReturn = () => app.packaged && app.handlesScheme('tavirn');
  const nativeText = (text: string) => translate(text, english, preferences.displayLocale());
  const updateTray = () => tray.update();

  // A. What needs no account.
  const request = createServiceRequest(
    build.officialURL,
    later(() => maintenance),
  );
  const deviceState = createDeviceStateClient({ request });
  const changes = createChangeNotifications({ scope: changeScope, streamId: randomBytes(16).toString('hex') });
  const { publish } = changes;
  changes.subscribe(
    createChangeForwarder({
      window: () => mainWindow.current() ?? null,
      scope: changeScope,
      loginRevision: () => account.session.state.revision,
    }),
  );
  const stores = createAccountMigration({ fork, worker: join(app.applicationFolder, 'dist/storage-worker.js') });
  const storage = createStorageRecovery({
    migrate: () =>
      runStartupMigrations(places.root(), {
        applicationVersion: metadata.version,
        migrateAccounts: stores.migrate,
      }),
    loadAccount: async () => quitRequested() || account.load(),
    clearCredentialError: () => account.clearReadError(),
    recovered: listenToPlugins,
    errorCode: storageRecoveryCode,
  });
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const log = createLogger(places.diagnosticRoot, secrets);
  const maintenanceReactions = createMaintenanceReactions({
    cacheFile: places.statusFile,
    active: maintenanceActive,
    cancelAuthorization: () => officialLogin.cancel(),
    stopReceiver: () => receiver.stop(false),
    updateTray,
    receiverChanged: () => publish('receiver.changed'),
    ended: () => void background.trigger('status'),
    log,
  });
  const maintenance = createServiceMonitor({
    read: createServiceMaintenanceClient({ origin: build.officialURL }).read,
    changed: maintenanceReactions.changed,
  });
  const logPages = createLogPages();
  const nativeUpdates = standIn.createNativeUpdateChecks();
  const pluginUpdates = standIn.createPluginUpdates();
  const avatar = createAccountAvatar({ fetcher: shell.fetch });
  const presence = createWindowPresence({
    dock: shell.dock,
    currentWindow: () => mainWindow.current(),
    canHideDock: () => Boolean(profile()?.onboardingComplete) && tray.live(),
    now: Date.now,
    schedule: systemTimers.setTimeout,
    cancel: systemTimers.clearTimeout,
  });
  const secureStorage = createSecureStorage(shell.vault, platform);
  const preferences: PreferencesService = createPreferencesService({
    account: later(() => account),
    storage: createPreferencesStorage(places.preferencesFile),
    system: {
      languages: () => app.preferredLanguages(),
      setLogin: (enabled) => setLoginItem(app, enabled, { ...surroundings, identifier: applicationIdentifier }),
    },
    manageLoginItem: build.manageLoginItem,
    blocked: leaving,
    storageBlocked: () => storage.snapshot() !== null,
    updateProfile: (...change) => account.update(...change),
    syncLocale: standIn.syncReminderLocale,
    api: (endpoint, data) => api(endpoint, data),
    updateTray,
    log,
    changed: () => publish('preferences.changed'),
  });
  const setupReset = createSetupReset({
    root: places.root,
    openClawDirectory: places.openClawDirectory,
    clearHistoryView,
    clearStoredHistory,
  });
  const accountFiles = createAccountFiles({
    root: places.root,
    secureStorage,
    async reset(owner) {
      await setupReset.resetLocalFiles(owner);
      await standIn.clearSignalHistory();
    },
    log,
    platform,
  });

  // B. The account, the way to its service, and receiving.
  const account: AccountService = createAccountService({
    files: accountFiles,
    newDeviceId: () => randomBytes(16).toString('hex'),
    allowSelf: build.showServiceConfiguration,
    localQA: build.localQA,
    log,
    client: {
      validateOrigin: build.validateOrigin,
      capabilities: ({ baseURL, key, deviceId }) => request(baseURL, key, '/api/v1/capabilities', undefined, deviceId),
      summary: ({ baseURL, key }) => request(baseURL, key, '/api/v1/account'),
      pauseDevice: (owner) => deviceState.pause(receiver.deviceCapabilities, owner),
    },
    ...createAccountHooks({
      account: later(() => account),
      agentAccess: later(() => agentAccess),
      avatar,
      background: later(() => background),
      dataMaintenance: later(() => dataMaintenance),
      lifecycle: later(() => lifecycle),
      logPages,
      mainWindow: later(() => mainWindow),
      officialLogin: later(() => officialLogin),
      openclawIntegration: later(() => openclawIntegration),
      operations,
      quit: later(() => quit),
      receiver: later(() => receiver),
      routes: later(() => routes),
      rules: later(() => rules),
      statusProbes: later(() => statusProbes),
      clearConnectionChecks: () => clearConnectionChecks(),
      leaving,
      status: () => status(),
      storageBlocked: () => storage.snapshot() !== null,
      updateTray,
      publish,
      log,
    }),
  });
  const loginSession = account.session;
  const accountContexts = createAccountContexts({
    requireAccount: account.require,
    epoch: () => account.epoch,
    revision: () => loginSession.state.revision,
    signal: () => account.signal,
    isCurrent: loginSession.isCurrent,
  });
  const notificationSettings = standIn.createNotificationSettings();
  const { request: authenticatedRequest } = createTavirnClient({
    session: loginSession,
    epoch: () => account.epoch,
    assertAvailable() {
      if (storage.snapshot()) throw new Failure('storage_migration_failed');
      if (account.clearing) throw new Failure('connection_operation_in_progress');
      if (account.error) throw new Failure(account.error);
    },
    send: request,
  });
  const gitlabConfiguration = standIn.createGitlabConfiguration();
  const connections = createConnectionsService({
    captureContext: () => accountContexts.capture(({ notificationsReset }) => ({ notificationsReset })),
    active: () => !maintenanceActive(),
    gitlab: gitlabConfiguration.execute,
    runtimes: standIn.configureRuntime,
    events: standIn.queryEventsEndpoint,
    route: (capabilities) => routes.ensure(capabilities, api),
    remote(context, endpoint, data, signal) {
      context.assertCurrent();
      const presentation = { locale: preferences.displayLocale(), openApp: canOpenAuthorizationReturn() };
      const body = authorizationRequestData(endpoint, data, presentation);
      return authenticatedRequest(account.require(), endpoint, body, signal);
    },
    merge: async (_context, state) => deviceSnapshot(state, account.require()),
    notifications: notificationSettings,
    sources: (scope, state) => rules.setSources(scope, state),
    withCommand: (task) => operations.run('platform-command', {}, task),
    log,
  });
  const api: ServiceCall = createServiceCall(connections, publish);
  const signalReception = standIn.createSignalReception();
  const agentAccess = standIn.createAgentAccess();
  const connectionChecks = standIn.createConnectionCheck();
  const agentConnections = standIn.createAgentConnections();
  const clearConnectionChecks = () => {
    connectionChecks.clear();
    agentConnections.clearTests();
  };
  const receiver = standIn.createReceiverService({ notifyReceiverChanged: () => publish('receiver.changed') });

  // C. Agents, platforms, artifacts and coordination.
  const guards = createBackgroundGuards({
    account,
    loginSession,
    operations,
    signingIn: () => Boolean(officialLogin.current),
    maintenanceActive,
    quitRequested,
    changeScope,
    platform,
  });
  const rules = standIn.createRulesService();
  const setupPreparation = standIn.createSetupPreparation();
  const openclawIntegration = standIn.createOpenClawIntegration();
  const feishuAuthorization = standIn.createPlatformAuthorizationService();
  const larkAuthorization = standIn.createPlatformAuthorizationService();
  const routeStore = createDeviceRouteStore({ root: places.root, secureStorage, log });
  const routes = createDeviceRoutes({
    account,
    accountBinding,
    updateProfile: account.update,
    verify: loginSession.ensure,
    ensure: routeStore.ensureDeviceRoute,
  });
  const executionHost = standIn.createExecutionAdminHost();
  const artifacts = standIn.createArtifactService();
  const executionAdmin = standIn.createExecutionAdmin();
  const dataMaintenance = createDataMaintenance({
    scope: changeScope,
    canRun: guards.canMaintainData,
    captureContext: createDomainContexts(accountContexts, places),
    recover: standIn.recoverRelationshipDeletions,
    ingest: createDomainIngestion({
      eventsStore: eventsRepository,
      agentsStore: agentsRepository,
      relationsStore: createRelationsRepository(standIn.artifactBindings),
      bindingsStore: createArtifactRouting(standIn.artifactBindings),
      project: standIn.projectRelationships,
    }),
    observeAgent: openclawIntegration.observe,
    runtimeRows: standIn.runtimeSummary,
    recordAgents: ({ statePath, device }, rows, openClaw) => agentsRepository.record(statePath, device, rows, openClaw),
    openClawStatus: ({ owner: { integration, openClawPaused } }) => ({
      installed: Boolean(integration?.installed),
      enabled: !openClawPaused,
      ready: integrationReady({ agent: agentAccess.binary, openClawPaused, integration }),
    }),
    cleanupRoutes: standIn.syncArtifactDeletions,
    changed: (hints) => publishCaptureChanges(publish, hints),
    report: (details) =>
      void log('data-domains', '部分记录尚未保存，当前显示已保存的记录。详情请查看诊断。', { ...details }),
  });
  const relationships = standIn.createRelationshipService();
  const officialLogin = createOfficialAuthorization({
    client: createOfficialAuthorizationClient({ origin: build.officialURL, interrupted: maintenance.interrupted }),
    host: {
      locale: preferences.displayLocale,
      proof: authorizationProof,
      listener: () =>
        createAuthorizationListener({
          connected() {
            mainWindow.show();
            app.takeFocus();
          },
          openApp: canOpenAuthorizationReturn,
          log,
        }),
      label: hostname,
      open: shell.openAddress,
      deviceProofs: (challenge) => routeStore.resumeDeviceProofs(build.officialURL, challenge),
    },
    connect: (token) => account.connect(build.officialURL, token, 'official'),
    stopReceiver: () => receiver.stop(false),
    assertAvailable() {
      if (account.error) throw new Failure(account.error);
    },
    changed: () => publish('authorization.changed'),
  });
  const diagnostics = createDiagnosticsService({
    account,
    loginSession,
    logPages,
    storage: { query: (query) => queryLogs(places.diagnosticRoot(), query, secrets()), write: writeDiagnosticFile },
    environment: { version: metadata.version, platform, architecture: surroundings.architecture },
    chooseFile: (options) => shell.dialogs.saveFile(mainWindow.current()!, options),
    displayLocale: preferences.displayLocale,
  });
  const status = createStatusQuery({
    account,
    loginSession,
    maintenance,
    maintenanceActive,
    officialService,
    preferences,
    probes: later(() => statusProbes),
    nativeUpdates,
    pluginUpdates,
    pluginUpdateBlocked: () =>
      operations.connectionBusy ||
      operations.activeRegistrations > 0 ||
      Boolean(receiver.starting) ||
      receiver.stopping,
    openclawIntegration,
    officialLogin,
    receiver,
    captureError: () => dataMaintenance.error,
    savedAgentRecords: () => {
      const owner = profile();
      const readable = owner?.deviceId && loginSession.state.connected;
      return readable ? agentsRepository.all(places.statePath(owner), owner.deviceId) : [];
    },
    changeScope,
    partition,
    accountBinding: binding,
    showServiceConfiguration: build.showServiceConfiguration,
    bridgeBinary: places.bridgeBinary,
    socketFile: places.socketFile,
    environment: { platform, version: metadata.version, helpURL: resolveHelpURL(!app.packaged, build.helpOrigin) },
    runtimeValues: () => ({
      storageRecovery: storage.snapshot(),
      agent: agentAccess.binary,
      bridgeVersion,
      quitRequested: quitRequested(),
      updates,
    }),
  });
  const statusProbes: StatusProbes = createStatusProbes({
    account,
    loginSession,
    runtimeSummary: standIn.runtimeSummary,
    pluginUpdates,
    nativeUpdates,
    accountBinding: binding,
    eligible: guards.canProbe,
    installationRunning: () => Boolean(openclawIntegration.operation?.running),
    inspectAgent: () => profile()?.integration?.installed && standIn.inspectOpenClawPlugin(),
    changed() {
      updateTray();
      publish('agents.changed');
    },
  });
  const accountOverview = createAccountOverview({ account, loginSession, api, preferences, avatar });
  const clearEventHistory = createHistoryClearing({
    account,
    lifecycle: later(() => lifecycle),
    busy: () => leaving() || maintenanceActive() || officialLogin.starting || Boolean(officialLogin.current),
    async clear(owner) {
      await setupReset.clearLocalHistoryFiles(owner);
      await standIn.clearSignalHistory();
    },
    publish,
  });
  const reviews = standIn.createBrowserReviews();
  const pluginCommands = standIn.createPluginCommands();
  const background: BackgroundLifecycle = createBackgroundLifecycle({
    scope: changeScope,
    report: (task, error) => void log('runtime', '后台任务未完成', { task, error: pluginError(error) }),
    services: backgroundServices({
      feishuAuthorization,
      larkAuthorization,
      setupPreparation,
      signalReception,
      dataMaintenance,
    }),
    jobs: backgroundJobs({
      guards,
      statusProbes,
      accountOverview,
      updates: () => updates,
      log,
      dataMaintenance,
      receiveDeviceNotifications: standIn.receiveDeviceNotifications,
      notificationSettings,
      receiver,
      bindingMaintenance: standIn.createBindingMaintenance(),
      signalReception,
      agentAccess,
      maintenance,
    }),
  });
  changes.subscribe(
    createChangeReactions({
      account,
      changeScope,
      statusProbes,
      signalReception,
      forgetSignalCapabilities: standIn.forgetSignalCapabilities,
      setupPreparation,
    }),
  );
  const lifecycle = createOperationLifecycle({
    operations,
    authorization: officialLogin,
    background,
    receiver: { stop: () => receiver.stop(false) },
    async writers() {
      await account.drain();
      await rules.drain();
      await preferences.drain();
      await maintenanceReactions.drain();
    },
    canResume: () => !leaving(),
    resume() {
      background.start();
      receiver.resume();
    },
  });

  // The desktop: window, tray, start-up and quit.
  const mainWindow = createMainWindow({
    shell,
    platform,
    presence,
    bridgeScript: readFileSync(join(app.applicationFolder, 'dist/bridge-script.js'), 'utf8'),
    developmentURL: build.developmentURL,
    startupComplete: () => startUp.complete(),
    quitting: () => quit.quitting,
    log,
  });
  const tray = createTray({
    shell,
    platform,
    account,
    loginSession,
    receiver,
    maintenanceActive,
    quitRequested,
    nativeText,
    showWindow: mainWindow.show,
    log,
  });
  const links = createOutsideLinks({
    shell,
    account,
    underEnabledGitlab: (address) => Boolean(standIn.gitlabCredentials(profile(), address)?.enabled),
    developmentHelpOrigin: build.helpOrigin,
    displayLocale: preferences.displayLocale,
  });
  const authorizationReturn = createAuthorizationReturn({
    app,
    platform,
    pending: platform === 'linux' && args.some(isAuthorizationReturn),
    mainWindow,
    loginSession,
    quitRequested,
    publish,
  });
  const shares = createShares({ parse: standIn.parseMacShare, handle: standIn.handleMacShare });
  let updates: Updates | undefined;
  let bridgeVersion = '';
  let agentServer: PluginServer | undefined;
  let checkingService = false;
  const startUp = createStartUp({
    quitRequested,
    stage() {
      if (accountFiles.readingKeychain()) return 'keychain';
      if (loginSession.verificationPending) return 'login';
      return checkingService ? 'service' : 'local';
    },
    failed: () => void log('desktop', 'desktop_startup_failed'),
    steps: [
      { run: () => log.prune().catch(() => {}) },
      { run: () => shell.dock?.setIcon(applicationImage(app, 'icon.png')) },
      { run: storage.initialize, yieldsToQuit: true },
      { run: async () => maintenance.observe(await maintenanceReactions.cached()) },
      {
        async run() {
          checkingService = true;
          await maintenance.check();
          checkingService = false;
        },
      },
      { run: followMaintenance },
      { run: preferences.initialize, yieldsToQuit: true },
      { run: tray.open },
      {
        run() {
          updates = createUpdates({
            shell,
            metadata,
            drain: quit.prepareInstall,
            onInstallFailure: quit.installFailed,
            changed: () => publish('updates.changed'),
            log,
          });
        },
      },
      {
        async run() {
          bridgeVersion = await executionHost.version().catch((error: unknown) => {
            void log('bridge', '无法读取 Bridge 版本', { error: codeOf(error) });
            return '';
          });
        },
      },
      {
        async run() {
          try {
            await listenToPlugins();
          } catch (error) {
            // A folder that can't be written has stopped the storage too, and the window offers to try that again.
            if (!storage.snapshot()) throw error;
          }
        },
      },
      { run: () => statusProbes.refresh({ updates: false }) },
      {
        run() {
          shares.begin();
          lifecycle.resumeWork();
        },
        yieldsToQuit: true,
      },
    ],
  });
  const quit: ReturnType<typeof createQuitSequence> = createQuitSequence({
    app,
    startup: {
      ...startUp,
      interrupt() {
        accountFiles.cancelRead();
        stores.stop();
      },
    },
    account,
    lifecycle,
    scheduleRelaunch: () => scheduleAppRelaunch(app, { platform, args }),
    closing: {
      connectionChecks: clearConnectionChecks,
      pluginSocket: () => void agentServer?.close(),
      signIn: officialLogin.cancel,
      tray: tray.close,
    },
    stopUpdateChecks: () => updates?.dispose?.(),
    receiverChanged: () => publish('receiver.changed'),
    reportError: receiver.reportError,
    redrawTray: updateTray,
    showWindow: mainWindow.show,
    log,
  });

  async function listenToPlugins() {
    if (agentServer) return;
    agentServer = await listenPluginSocket({
      directory: places.root(),
      file: places.socketFile(),
      endpoints: standIn.pluginEndpoints,
      dispatch: pluginCommands.dispatch,
      safeError: (error) => clean(codeOf(error)),
    });
  }

  function followMaintenance() {
    const check = () => void background.trigger('maintenance');
    const stop = [shell.power.resumed(check), app.on('windowFocused', check)];
    app.on('quitting', () => stop.forEach((off) => off()));
  }

  registerDesktopIpc({
    requests: shell.requests,
    log,
    clean,
    gates: {
      window: () => mainWindow.current() ?? null,
      started: startUp.started,
      maintenance: maintenanceActive,
      storageFailed: () => storage.snapshot() !== null,
      quitting: leaving,
      admissionClosed: () => operations.admissionClosed,
      recoveringCredentials: () => account.recovery !== null,
      clearingAccount: () => account.clearing,
    },
    handlers: createWindowRequests({
      shell,
      window: mainWindow.current,
      places,
      startUp,
      status,
      statusProbes,
      storage,
      account,
      accountOverview,
      avatar,
      preferences,
      operations,
      officialLogin,
      diagnostics,
      updates: () => updates,
      api,
      openURL: links.openURL,
      clearEventHistory,
      nativeText,
      agentAccess,
      artifacts,
      executionAdmin,
      feishuAuthorization,
      larkAuthorization,
      notificationSettings,
      openclawIntegration,
      receiver,
      relationships,
      reviews,
      rules,
      setupPreparation,
    }),
  });

  return {
    async start() {
      app.on('addressOpened', (address, event) => {
        if (isAuthorizationReturn(address)) authorizationReturn.openAuthorizationReturn();
        else if (!shares.opened(address)) return;
        event.prevent();
      });
      if (!app.takeInstanceLock()) return app.exit(0);
      app.on('secondInstance', (given) => {
        if (platform === 'linux' && given.some(isAuthorizationReturn)) authorizationReturn.openAuthorizationReturn();
        else mainWindow.show();
      });
      app.on('activated', mainWindow.show);
      app.on('quitRequest', quit.onQuitRequest);
      app.on('allWindowsClosed', () => {});
      await app.ready();
      startUp.start();
      mainWindow.open();
      authorizationReturn.windowOpened();
      if (platform === 'darwin' && args.includes('--credential-reopen')) app.takeFocus();
    },

    /** For a window that nobody can see: the terminal gets the address that its button would open. */
    async signIn() {
      await startUp.started();
      if (!loginSession.state.connected) await officialLogin.execute();
    },
  };
}
