/*
 * Describes the state record that the window gets with one request, in one of two shapes. During
 * official maintenance it is only the preferences and the service's announcement; otherwise it is
 * the full status, which gathers login, delivery, plugin and update state and one row for each
 * runtime installation. The declarations are types only, so nothing here checks a record at run
 * time. Both shapes extend the same preferences snapshot, so those members can be read before the
 * shape is known.
 */
import type { Runtime, Stored } from '../data-contracts/index.js';
import type { IntegrationOperation } from './openclaw/integration.js';
import type { PluginUpdate } from './openclaw/plugin-update.js';
import type { PreferencesSnapshot } from './preferences.js';
import type { Frozen, IntegrationRecord } from './profile.js';
import type { PushHealth, ReceiverHealth, ReceivingFailure } from './reception/receiving.js';
import type { ExecutionRecord } from './runtimes/installation.js';
import type { NativeUpdatePlan } from './runtimes/plugin-releases.js';
import type { StorageTrouble } from './storage/recovery.js';

/** The maintenance state of the official service. */
export interface ServiceStatus {
  phase: 'normal' | 'announced' | 'maintenance';
  version: number;
  message: string;
  /**
   * May be absent, null or without `en`, so a reader needs `message` to fall back on.
   */
  messages?: { en?: string } | null;
  /**
   * Each end can be null independently of the other: a period may have a start and no known end.
   */
  startsAt: string | null;
  endsAt: string | null;
}

/** One native runtime installation, as `runtimeSummary` reports it. */
export interface RuntimeRow {
  runtime: Runtime;
  instanceId: string;
  profile?: string;
  host: string;
  installed: boolean;
  enabled: boolean;
  version: string;
  pluginVersion: string;
  sessions: number;
  hosts: Record<string, number>;
  connectionCount: number;
  ready: boolean;
  error: string;
  execution?: LatestExecution;
  launchCommand?: string;
}

/** The latest delivery to an installation. */
export interface LatestExecution extends Pick<
  ExecutionRecord,
  'reference' | 'phase' | 'error' | 'queue_accepted' | 'resumed' | 'started' | 'finished'
> {
  turn_associated: boolean;
  /**
   * The literal type allows no other value: a finished execution, even one without an error, is no
   * evidence that the artifact was changed. The same holds for `reply_status`.
   */
  artifact_status: 'not_verified';
  reply_status: 'not_verified';
}

/** During official maintenance the status record holds nothing else. */
interface MaintenanceStatus extends PreferencesSnapshot {
  /**
   * Never null here, unlike in the full status.
   */
  serviceStatus: ServiceStatus;
}

/** Everything the window shows of the application's state, read with one request. */
export interface FullStatus extends PreferencesSnapshot {
  /** By installation. */
  nativePluginUpdates: Record<string, NativeUpdatePlan>;
  pluginUpdateBlocked: boolean;
  openClawPaused: boolean;
  storageRecovery: StorageTrouble | null;
  serviceStatus: ServiceStatus | null;
  platform: string;
  helpURL: string;
  /** Signed in, as far as this computer knows. */
  connected: boolean;
  /** Connected, but the service hasn't confirmed it yet. */
  loginChecking: boolean;
  authorizationRevision: number;
  changeScope: string;
  accountScope: string;
  loginRequired: boolean;
  loginCheckFailed: boolean;
  internalConfiguration: boolean;
  integration: Frozen<IntegrationRecord>;
  pluginUpdate: PluginUpdate | null;
  integrationOperation: IntegrationOperation | null;
  credentialError: string;
  baseURL?: string;
  spaceId?: string;
  deviceId?: string;
  mode?: 'self' | 'official';
  accountName?: string;
  agent: string;
  running: boolean;
  paused: boolean;
  starting: boolean;
  busy: boolean;
  pairing: boolean;
  authorizationCompleting: boolean;
  authorizationError: string;
  version: string;
  bridgeVersion: string;
  runtimes: RuntimeRow[];
  domainAgents: Stored<'agents'>[];
  dataCaptureError: string;
  agentVersion?: string;
  onboardingComplete: boolean;
  setupPrepared: boolean;
  notificationsReset: boolean;
  localLark: { configured: boolean; appId: string };
  localFeishu: { configured: boolean; appId: string };
  stopping: boolean;
  quitting: boolean;
  runtimeError: string;
  reconnecting: boolean;
  pushState: 'disabled' | 'paused' | 'connecting' | 'connected' | 'blocked' | 'degraded' | 'disconnected';
  receiverHealth: ReceiverHealth;
  receiveEstablished: boolean;
  /**
   * One object, so that the error, the attempt and the next time are present together or not at
   * all.
   */
  receivingRetry: { error: string; attempt: number; nextRetryAt: number } | null;
  stoppedByUser: boolean;
  pushHealth: PushHealth | null;
  receivingFailure: ReceivingFailure | null;
  updateAvailable: boolean;
  registration: { binary: string; socket: string; service: string; space: string } | null;
}

/**
 * A `serviceStatus` that is set doesn't tell the two apart, since the full status can carry one
 * too, for example with phase "announced". Test for a member that only the full status requires,
 * such as `connected`, before reading `runtimes` or `pushState`.
 */
export type DesktopStatus = MaintenanceStatus | FullStatus;

/** With "records": how many percent of the stored records have been verified. */
export type StartupStage = 'ready' | 'keychain' | 'local' | `records:${number}`;
