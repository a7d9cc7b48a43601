import type { AccountService, Capabilities, LoginSession, ServiceCall } from '../../../contracts/account.js';
import type { FullStatus, RuntimeRow } from '../../../contracts/desktop-status.js';
import type { Log } from '../../../contracts/log.js';
import type { ProfileView, UpdateProfile } from '../../../contracts/profile.js';
import type { PushHealth, ReceivingFailure, StartAnswer } from '../../../contracts/reception/receiving.js';
import type { Now } from '../../../contracts/time.js';
import type { createReceiverHealth } from '../../../domain/reception/receiver-health.js';
import { retryableServiceError } from '../../../domain/reception/reception-state.js';
import type { ReceivingAgents } from '../../../domain/runtimes/receiving-agents.js';
import type { DeviceRouteIdentity } from '../../../host/account/device-route-store.js';
import type { BridgeHandle, ReceiverProcessHost } from '../../../host/reception/receiver-process.js';
import type { ReviewStatus } from '../../coordination/change-notifications.js';
import type { DeliveryNotices } from './delivery-notices.js';

export interface ReceiverDependencies {
  account: Pick<AccountService, 'profile' | 'epoch' | 'clearing' | 'error'>;
  loginSession: Pick<LoginSession, 'state' | 'isCurrent' | 'assert' | 'reject'>;
  updateProfile: UpdateProfile;
  requireProfile(): ProfileView;
  gate: {
    /** Something holds the whole connection. */
    busy(): boolean;
    /** A platform is being authorized or registered. */
    callbacksBusy(): boolean;
    quitting(): boolean;
  };
  api: ServiceCall;
  maintenance: { interrupted(report?: unknown): void; check(): Promise<void> };
  maintenanceActive(): boolean;
  officialService(): boolean;
  /**
   * The Bridge and the agents that it starts keep the search path of their start. Undefined when nothing is to be waited
   * for; `again`: a start has failed, perhaps for want of it.
   */
  searchPathKnown(again: boolean): Promise<unknown> | undefined;
  runtimeSummary(runtimes: ProfileView['runtimes']): Promise<Pick<RuntimeRow, 'ready' | 'enabled'>[]>;
  /** Looks at OpenClaw anew. */
  agentIntegration(input: { action: 'status' }): Promise<unknown>;
  currentReceivingAgents(caps: Capabilities): Promise<ReceivingAgents> | ReceivingAgents;
  deviceRoute(caps: Capabilities, send: ServiceCall): Promise<DeviceRouteIdentity>;
  /** Brings the service's bindings and ours together, or only those whose last request has an unknown outcome. */
  bindings(input: {
    device: DeviceRouteIdentity;
    send: ServiceCall;
    assertCurrent(): void;
    pendingOnly?: boolean;
  }): Promise<unknown>;
  config(routes: ReceivingAgents): Promise<string>;
  version(): string;
  notifications: {
    start(): unknown;
    stop(): Promise<unknown>;
    /** Takes over the reminder settings that the service still keeps. */
    prepare(state: unknown, guard: () => void): Promise<unknown>;
  };
  /** The collectors on this computer. */
  collections: { start(caps: Capabilities | null): unknown; stop(): Promise<unknown> };
  host: ReceiverProcessHost;
  pauseDevice(caps: Capabilities | null, owner: ProfileView): Promise<unknown>;
  updateTray(): void;
  notifyReceiverChanged(): void;
  captureDomains(): Promise<unknown>;
  publishHistoryPreview(bridge: BridgeHandle): void;
  reviewsChanged(status: ReviewStatus): void;
  log: Log;
  notices: DeliveryNotices;
  signalReception: {
    reserveBridge(): Promise<unknown>;
    releaseBridge(): void;
    bridgeEvent(status: string, source?: string): void;
  };
  reserveStart(): () => void;
  now: Now;
  random?: () => number;
}

/** One launch of the Bridge. Whatever comes from it counts only while it is the current one. */
export interface Run {
  readonly handle: BridgeHandle;
  readonly routes: ReceivingAgents;
  readonly revision: number;
  readonly epoch: number;
  /** How many have failed just before it. */
  readonly attempt: number;
  readonly launchedAt: number;
  /** Batches whose permission question the user has been told of. */
  readonly announced: Set<string>;
  /** What the user can do something about. */
  exitReason?: string;
  failed: boolean;
}

/** What only the Bridge says, anew for each launch. */
export const freshHeard = (pushEnabled = false) => ({
  /** An agent works. */
  busy: false,
  /** The service or its push connection is out. */
  recovering: false,
  pushState: (pushEnabled ? 'connecting' : 'disabled') as FullStatus['pushState'],
  pushHealth: {} as PushHealth,
  /** The open error of each lane of status lines, the oldest first. */
  laneErrors: new Map<string, string>(),
});

export const freshState = () => ({
  run: null as Run | null,
  heard: freshHeard(),
  starting: null as Promise<StartAnswer> | null,
  /** It starts as soon as the search path is known. */
  startAhead: false,
  startController: null as AbortController | null,
  recovery: null as (NonNullable<FullStatus['receivingRetry']> & { mayEnable: boolean }) | null,
  /** Moves with every stop and every start by the user; a start that finds it moved gives up. */
  revision: 0,
  failure: null as ReceivingFailure | null,
  failureDrain: null as Promise<void> | null,
  stopping: null as Promise<void> | null,
  runtimeError: '',
  capabilities: null as Capabilities | null,
  pushEnabled: false,
  receivedEnabled: false,
  established: false,
  stoppedByUser: false,
  /** Ends once the Bridge that is being launched has read its configuration. */
  launching: null as Promise<void> | null,
});

export type ReceiverMemory = ReturnType<typeof freshState>;

/** Whether receiving comes back by itself as soon as the service can be reached. */
export function isReconnecting({ run, heard, recovery, failure, stopping }: ReceiverMemory, paused?: boolean): boolean {
  if (!run) return recovery !== null && retryableServiceError(recovery.error);
  return heard.recovering && !failure && !stopping && !paused;
}

/** What the parts of the receiver share. */
export interface ReceiverCore {
  deps: ReceiverDependencies;
  state: ReceiverMemory;
  health: ReturnType<typeof createReceiverHealth>;
  /** Tells tray and window. */
  changed(): void;
  startLocalCollection(): void;
  stop(remember: boolean): Promise<void>;
}
