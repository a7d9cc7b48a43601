/*
 * Puts together the one record that describes the application's state. The returned function first
 * asks about maintenance and, if it is on, answers with the service state and preferences alone.
 * Otherwise it takes the profile, login, probes and runtime values once each and derives the rest
 * from them, with helpers for plugins, stored agents and the push state. Results that belong to an
 * account are matched by its binding, so those of another account don't show.
 */
import type { AccountService, LoginSession } from '../../contracts/account.js';
import type { DesktopStatus, FullStatus, RuntimeRow, ServiceStatus } from '../../contracts/desktop-status.js';
import type { PreferencesSnapshot } from '../../contracts/preferences.js';
import type { Frozen, IntegrationRecord, PlatformApp, ProfileView } from '../../contracts/profile.js';
import type { ProbesSnapshot } from './status-probes.js';

/** Everything is read anew for each record; nothing here starts any work. */
export interface StatusSources {
  /**
   * The epoch becomes part of the key for native updates, so a new epoch asks under a new key even
   * if the binding is the same.
   */
  account: Pick<AccountService, 'profile' | 'epoch' | 'error'>;
  loginSession: Pick<LoginSession, 'state'>;
  maintenance: { state(): ServiceStatus };
  maintenanceActive(): boolean;
  /** True as well while there is no account. */
  officialService(): boolean;
  preferences: { snapshot(): PreferencesSnapshot };
  probes: { snapshot(): ProbesSnapshot };
  nativeUpdates: {
    snapshot(key: string, runtimes: ProfileView['runtimes'], rows: RuntimeRow[]): FullStatus['nativePluginUpdates'];
  };
  pluginUpdates: { snapshot(): Record<string, unknown> | null | undefined };
  pluginUpdateBlocked(): boolean;
  /**
   * Both values carry the binding of the account they were made for. It is compared with the
   * current one before either is shown.
   */
  openclawIntegration: {
    readonly operation: (Record<string, unknown> & { binding: string; running: boolean }) | null | undefined;
    readonly health: { binding: string; result: Frozen<IntegrationRecord> } | null | undefined;
  };
  officialLogin: {
    readonly current: { readonly processing: boolean; readonly completing: boolean } | null | undefined;
    readonly error: string;
  };
  receiver: ReceiverState;
  captureError(): string;
  savedAgentRecords(): FullStatus['domainAgents'];
  changeScope(): string;
  partition(baseURL: string, spaceId: string, accountId?: string): string;
  /** Names the current account. */
  accountBinding(): string;
  showServiceConfiguration: boolean;
  bridgeBinary(): string;
  socketFile(): string;
  environment: { platform: string; helpURL: string; version: string };
  runtimeValues(): {
    storageRecovery: { error: string } | null;
    /** The selected OpenClaw executable. */
    agent: string;
    bridgeVersion: string;
    quitRequested: boolean;
    updates: { available(): boolean } | null | undefined;
  };
}

/**
 * The query holds on to this object and reads its members for each record, so the same object has
 * to show later changes.
 */
export interface ReceiverState {
  readonly bridge: unknown;
  readonly bridgeBusy: boolean;
  /**
   * Only its presence counts here: a pending promise, for instance, reads as starting.
   */
  readonly starting: unknown;
  readonly startupRecovery: FullStatus['receivingRetry'] | undefined;
  readonly stopping: boolean;
  readonly receivingFailure: Record<string, unknown> | null | undefined;
  readonly runtimeError: string;
  readonly reconnecting: boolean;
  readonly pushEnabled: boolean;
  readonly pushState: FullStatus['pushState'];
  readonly pushHealth: Record<string, unknown>;
  readonly receiveEstablished: boolean;
  readonly stoppedByUser: boolean;
  readonly health: Record<string, unknown>;
}

/**
 * Keeps references to the sources but no values of its own, so a later call sees their current
 * state.
 */
export function createStatusQuery(sources: StatusSources): () => DesktopStatus {
  const { account, receiver, openclawIntegration, officialLogin, environment } = sources;

  function plugins(profile: ProfileView | null, connected: boolean, rows: RuntimeRow[]) {
    const binding = sources.accountBinding();
    const { operation, health } = openclawIntegration;
    const key = `${account.epoch}:${binding}`;
    // A health result for the current binding goes before the integration stored in the profile;
    // without either, it is reported as not installed. The plugin update is held back while any
    // operation runs, even one of another account, whereas the operation itself is shown only to
    // its own account.
    return {
      nativePluginUpdates: profile && connected ? sources.nativeUpdates.snapshot(key, profile.runtimes, rows) : {},
      integration: (health?.binding === binding ? health.result : profile?.integration) ?? { installed: false },
      pluginUpdate: (connected && !operation?.running && sources.pluginUpdates.snapshot()) || null,
      integrationOperation: operation?.binding === binding ? operation : null,
    };
  }

  // The store is read only with a device id and a connected login. A failed read yields an empty
  // list and an error code instead of breaking the record.
  function storedAgents(profile: ProfileView | null, connected: boolean) {
    // Read outside the try, so that its code is at hand in the catch.
    const dataCaptureError = sources.captureError();
    try {
      return { domainAgents: profile?.deviceId && connected ? sources.savedAgentRecords() : [], dataCaptureError };
    } catch {
      // An existing code is kept because it says more than the general one:
      // "domain_backup_invalid" stays, and an empty text becomes "domain_capture_pending".
      return { domainAgents: [], dataCaptureError: dataCaptureError || 'domain_capture_pending' };
    }
  }

  // The order is the rule: the first condition that holds decides. The receiver's own push state
  // counts only while there is a bridge, so an old value can't show after the bridge has gone.
  function pushState(paused: boolean): FullStatus['pushState'] {
    if (!receiver.pushEnabled) return 'disabled';
    if (paused) return 'paused';
    if (receiver.bridge) return receiver.pushState;
    return receiver.starting ? 'connecting' : 'disconnected';
  }

  return () => {
    // Returns before account, login, probes and receiver are touched; during maintenance the
    // record has none of their fields.
    if (sources.maintenanceActive()) {
      return { serviceStatus: sources.maintenance.state(), ...sources.preferences.snapshot() };
    }
    const { profile } = account;
    const login = sources.loginSession.state;
    // Taken once, so that the native updates and the runtimes in the record rest on the same rows.
    const probes = sources.probes.snapshot();
    const values = sources.runtimeValues();
    const paused = profile?.paused === true;
    const retry = receiver.startupRecovery;
    const { nativePluginUpdates, integration, pluginUpdate, integrationOperation } = plugins(
      profile,
      login.connected,
      probes.runtimes,
    );
    // Being connected takes a profile, no account error and a connected login together. The
    // service state appears only for the official service, which includes having no account.
    // Optional values get a fixed default such as false or null, while baseURL, spaceId, deviceId,
    // mode and agentVersion stay undefined without a profile. The spread preferences replace any
    // earlier field of the same name, so their position matters.
    return {
      nativePluginUpdates,
      pluginUpdateBlocked: sources.pluginUpdateBlocked(),
      openClawPaused: profile?.openClawPaused ?? false,
      storageRecovery: values.storageRecovery,
      serviceStatus: sources.officialService() ? sources.maintenance.state() : null,
      platform: environment.platform,
      helpURL: environment.helpURL,
      connected: Boolean(profile) && !account.error && login.connected,
      authorizationRevision: login.revision,
      changeScope: sources.changeScope(),
      accountScope: profile?.accountId ? sources.partition(profile.baseURL, profile.spaceId, profile.accountId) : '',
      loginRequired: login.rejected,
      loginCheckFailed: probes.loginCheckFailed,
      internalConfiguration: sources.showServiceConfiguration,
      integration,
      pluginUpdate,
      integrationOperation,
      credentialError: account.error,
      baseURL: profile?.baseURL,
      spaceId: profile?.spaceId,
      deviceId: profile?.deviceId,
      mode: profile?.mode,
      agent: values.agent,
      running: Boolean(receiver.bridge),
      paused,
      starting: Boolean(receiver.starting),
      busy: receiver.bridgeBusy,
      pairing: Boolean(officialLogin.current),
      authorizationCompleting: Boolean(officialLogin.current?.processing || officialLogin.current?.completing),
      authorizationError: officialLogin.error,
      version: environment.version,
      bridgeVersion: values.bridgeVersion,
      runtimes: probes.runtimes,
      ...storedAgents(profile, login.connected),
      agentVersion: profile?.agentVersion,
      onboardingComplete: profile?.onboardingComplete ?? false,
      setupPrepared: profile?.setupPrepared ?? false,
      notificationsReset: profile?.notificationsReset ?? false,
      ...sources.preferences.snapshot(),
      localLark: platformApp(profile?.lark),
      localFeishu: platformApp(profile?.feishu),
      stopping: receiver.stopping,
      quitting: values.quitRequested,
      runtimeError: receiver.runtimeError,
      reconnecting: receiver.reconnecting,
      pushState: pushState(paused),
      receiverHealth: receiver.health,
      receiveEstablished: receiver.receiveEstablished,
      receivingRetry: retry ? { error: retry.error, attempt: retry.attempt, nextRetryAt: retry.nextRetryAt } : null,
      stoppedByUser: receiver.stoppedByUser,
      pushHealth: receiver.pushEnabled ? { ...receiver.pushHealth } : null,
      receivingFailure: receiver.receivingFailure ?? null,
      updateAvailable: values.updates?.available() ?? false,
      registration: profile && {
        binary: sources.bridgeBinary(),
        socket: sources.socketFile(),
        service: profile.baseURL,
        space: profile.spaceId,
      },
    };
  };
}

/**
 * Passes on the app id and whether an app exists, which keeps its secret out of the record.
 */
function platformApp(app: Frozen<PlatformApp> | null | undefined) {
  return { configured: Boolean(app), appId: app?.appId ?? '' };
}
