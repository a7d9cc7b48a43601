import type { DisplayLocale, ProfileView, UpdateProfile } from './profile.js';
import type { ServiceAnswer } from './service-answers.js';

interface LoginState {
  connected: boolean;
  rejected: boolean;
  /** Moves whenever the credential or its verdict changes. */
  revision: number;
}

/** The identity of a credential; a profile view is one. */
export type Owner = Pick<ProfileView, 'baseURL' | 'key' | 'spaceId' | 'accountId' | 'deviceId'>;

export interface LoginSession {
  readonly state: LoginState;
  /** The service has accepted or refused this login, or couldn't be asked. */
  readonly checked: boolean;
  isCurrent(owner: Owner | null | undefined): boolean;
  assert(): void;
  ensure(owner?: Owner | null): Promise<void>;
  accept(owner: Owner): void;
  /** True when this error made the login count as rejected. */
  reject(error: unknown, owner: Owner): boolean;
}

/** What has become of the system's keyring. */
export type KeyringChange = 'started' | 'unlocked';

export interface AccountService {
  readonly profile: ProfileView | null;
  readonly epoch: number;
  /** Aborted on every change of account and on a login rejection. */
  readonly signal: AbortSignal;
  /** The held credential read error code, '' when none. */
  readonly error: string;
  readonly clearing: boolean;
  readonly cleanup: Promise<unknown> | null;
  readonly recovery: Promise<unknown> | null;
  readonly session: LoginSession;
  connect(baseURL: string, key: string, mode?: 'self' | 'official'): Promise<{ capabilities: Capabilities }>;
  load(guard?: () => void): Promise<boolean>;
  forget(all?: boolean): Promise<unknown>;
  recover(input?: { action?: 'read' | 'restart' }): Promise<{ ready: boolean } | { restarting: true }>;
  /** Makes up for a read that failed for want of the keyring. */
  keyringChanged(change: KeyringChange): Promise<void>;
  update: UpdateProfile;
  drain(): Promise<void>;
  require(): ProfileView;
  clearReadError(): void;
}

/** What the hosted service offers; an integer version gates each feature by its exact value. */
export interface Capabilities {
  apiVersion: string;
  spaceId: string;
  deviceStateVersion?: unknown;
  minimumDesktopVersion?: string;
  /** The agents to which it dispatches. */
  runtimes?: string[];
  /** Sources that not every service has. */
  providers?: string[];
  connections?: Record<string, ConnectionCapability | undefined>;
  [feature: string]: unknown;
}

/** Whether a source can be connected at all. */
export interface ConnectionCapability {
  available?: boolean;
  ready?: boolean;
  reason?: string;
  sharedInstallations?: unknown;
  /** GitHub's data can be synchronized in one call. */
  fullSynchronization?: boolean;
}

/** What the service tells of the account. Its own texts pass through to the window as they are. */
export interface AccountSummary extends Usage {
  user?: { id?: string; name?: string; email?: string; provider?: string; avatarUrl?: string };
  locale?: string;
  plan?: string;
  membership?: Membership;
  device?: { enabled?: boolean };
}

export interface Membership {
  plan?: string;
  acquisition?: string;
  billingCycle?: string;
  status?: string;
  startsAt?: string | null;
  /** Null: for ever. */
  expiresAt?: string | null;
}

export interface Usage {
  usage?: { events?: number };
  limits?: { monthlyEvents?: number };
}

/** The summary as the window gets it. */
export interface AccountOverview extends AccountSummary {
  /** In which the application speaks. */
  locale: DisplayLocale;
  /** In which the account wants to be spoken to. */
  accountLocale: string | null;
}

/** The fence of one account-bound operation: capture it at the start, check it after every wait. */
export interface AccountContext<Selection> {
  readonly owner: Selection;
  readonly epoch: number;
  readonly revision: number;
  readonly scope: string;
  readonly signal: AbortSignal | undefined;
  assertCurrent(): void;
  /** The check, then the same selection of the newest profile. */
  current(): Selection;
}

export interface AccountContexts {
  capture(): AccountContext<ProfileView>;
  capture<Selection>(select: (profile: ProfileView) => Selection): AccountContext<Selection>;
}

/** The window's generic service call and its main-process callers: no data reads, data changes. */
export type ServiceCall = <Path extends string>(
  endpoint: Path,
  data?: unknown,
  signal?: AbortSignal,
) => Promise<ServiceAnswer<Path>>;
