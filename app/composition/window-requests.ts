import { join } from 'node:path';
import type { RequestHandlers } from '../bridge/registry.js';
import type { createAccountOverview } from '../lib/application/account/account-overview.js';
import type { createDiagnosticsService } from '../lib/application/diagnostics/diagnostics.js';
import type { createOfficialAuthorization } from '../lib/application/account/official-authorization.js';
import type { PreferencesService } from '../lib/application/preferences.js';
import type { StatusProbes } from '../lib/application/status/status-probes.js';
import type { createStorageRecovery } from '../lib/application/storage/storage-recovery.js';
import type { Updates } from '../lib/application/updates/updates.js';
import type { AccountAvatar } from '../lib/clients/account-avatar.js';
import type { AccountService, ServiceCall } from '../lib/contracts/account.js';
import type { DesktopStatus } from '../lib/contracts/desktop-status.js';
import { Failure } from '../lib/contracts/failure.js';
import type { OperationCoordinator } from '../lib/contracts/operations.js';
import { directoryBytes } from '../lib/host/activity-log.js';
import type { Shell, ShellWindow } from '../shell/shell.js';
import * as standIn from '../stand-ins/index.js';
import type { Locations } from './locations.js';
import type { StartUp } from './start-up.js';

type Built<Factory extends (...args: never[]) => unknown> = ReturnType<Factory>;

interface Services {
  shell: Pick<Shell, 'app' | 'clipboard' | 'dialogs'>;
  window(): ShellWindow | undefined;
  places: Locations;
  startUp: StartUp;
  status(): DesktopStatus;
  statusProbes: StatusProbes;
  storage: Built<typeof createStorageRecovery>;
  account: AccountService;
  accountOverview: Built<typeof createAccountOverview>;
  avatar: AccountAvatar;
  preferences: PreferencesService;
  operations: OperationCoordinator;
  officialLogin: Built<typeof createOfficialAuthorization>;
  diagnostics: Built<typeof createDiagnosticsService>;
  updates(): Updates | undefined;
  api: ServiceCall;
  openURL(address: unknown): Promise<void>;
  clearEventHistory: RequestHandlers['clearEventHistory'];
  nativeText(text: string): string;
  agentAccess: Built<typeof standIn.createAgentAccess>;
  artifacts: Built<typeof standIn.createArtifactService>;
  executionAdmin: Built<typeof standIn.createExecutionAdmin>;
  feishuAuthorization: Built<typeof standIn.createPlatformAuthorizationService>;
  larkAuthorization: Built<typeof standIn.createPlatformAuthorizationService>;
  notificationSettings: Built<typeof standIn.createNotificationSettings>;
  openclawIntegration: Built<typeof standIn.createOpenClawIntegration>;
  receiver: standIn.Receiver;
  relationships: Built<typeof standIn.createRelationshipService>;
  reviews: Built<typeof standIn.createBrowserReviews>;
  rules: Built<typeof standIn.createRulesService>;
  setupPreparation: Built<typeof standIn.createSetupPreparation>;
}

const longestCopy = 65_536;

/** What each request of the window does, once its gates have let it through. */
export function createWindowRequests(services: Services): RequestHandlers {
  const { shell, account, operations, statusProbes, preferences } = services;

  const detect = (path?: string | null) =>
    operations.run('agent-detection', {}, () => services.agentAccess.detect(path));

  return {
    status: services.status,
    startupStatus: services.startUp.stage,
    quit() {
      setImmediate(() => shell.app.quit());
      return { quitting: true };
    },
    async refreshStatus() {
      await statusProbes.refresh();
      return services.status();
    },
    async recoverStorage() {
      const result = await services.storage.recover();
      // The account was only loaded now, and looks signed out until its login is verified.
      await statusProbes.refresh({ updates: false });
      return result;
    },
    async recoverCredentials(input) {
      const result = await account.recover(input);
      if (!('restarting' in result)) await statusProbes.refresh({ updates: false });
      return result;
    },
    recoverPreferences: preferences.load,
    preferences: (patch) => operations.run('preferences-write', {}, () => preferences.change(patch)),
    async storage() {
      const { root, diagnosticRoot } = services.places;
      const bytes = await directoryBytes(root());
      return { path: root(), bytes, logBytes: await directoryBytes(join(diagnosticRoot(), 'logs')), formatVersion: 2 };
    },
    copy(text) {
      if (typeof text !== 'string' || text.length > longestCopy) throw new Failure('invalid_clipboard_text');
      shell.clipboard.writeText(text);
      return { ok: true };
    },
    openURL: services.openURL,
    logs: services.diagnostics.read,
    exportLogs: services.diagnostics.export,
    async update(input) {
      const updates = services.updates();
      if (!updates) throw new Failure('updates_not_ready');
      return updates.command(input);
    },

    account: services.accountOverview.read,
    async accountAvatar() {
      const { connected, revision } = account.session.state;
      return connected ? services.avatar.get(revision) : '';
    },
    // Whatever else the page sends: only the browser sign-in connects an official account.
    connect: (baseURL, key) => account.connect(baseURL, key),
    disconnect: () => account.forget() as Promise<DesktopStatus>,
    async clearCredentials(input) {
      if (input?.confirm !== true) throw new Failure('credentials_confirmation_required');
      // The user agreed to what the window showed, not to the next account's.
      const { authorization_revision: shown = account.session.state.revision } = input;
      if (shown !== account.session.state.revision) throw new Failure('selected_service_or_space_changed');
      return account.forget(true) as Promise<DesktopStatus>;
    },
    official: services.officialLogin.execute,
    api: (endpoint, data) => services.api(endpoint, data),
    clearEventHistory: services.clearEventHistory,

    detectAgent: detect,
    async chooseAgent() {
      const { epoch } = account;
      const title = services.nativeText('选择 OpenClaw 可执行文件');
      const path = await shell.dialogs.openFile(services.window()!, { title });
      if (path === null) return null;
      if (account.epoch !== epoch) throw new Failure('selected_service_or_space_changed');
      return detect(path);
    },
    agentIntegration: services.openclawIntegration.execute,
    agentRules(input) {
      const reads = input?.action === undefined || input.action === 'get';
      const query = () => services.rules.query(input);
      return reads ? query() : operations.run('rules-write', {}, query);
    },

    start: (manual = true) => services.receiver.start(manual),
    stop: (remember = true) => services.receiver.stop(remember),
    reconnectReceiver: services.receiver.reconnectReceiver,
    completeSetup: (input) => operations.run('setup', {}, () => services.setupPreparation.execute(input)),
    deliveryMigration: services.executionAdmin.migrateDelivery,
    resolve: services.executionAdmin.resolve,
    register: services.artifacts.register,
    relationships: services.relationships.execute,

    feishu: (input) => operations.run('notification-legacy', {}, () => services.notificationSettings.legacy(input)),
    notifications(input) {
      const execute = () => services.notificationSettings.execute(input);
      return input?.action === 'status' ? execute() : operations.run('notification-settings', {}, execute);
    },
    deviceNotifications: standIn.deviceNotifications,
    feishuSetup: services.feishuAuthorization.execute,
    larkSetup: services.larkAuthorization.execute,
    browserReviews: services.reviews.manage,
  };
}
