/*
 * Defines what the window and the main process may say to each other, as types and as the channel
 * names used at run time. `Requests` fixes the arguments and the answer of each request, and the
 * helper types take them out again by name. Interfaces are gone at run time, so `names` repeats
 * the keys as a value, from which the list and the channels are made. `TavirnBridge` turns the
 * same table into the functions that the page calls, each answering with a promise, and adds
 * listeners for what the main process reports on its own.
 */
import type { AppChange } from '../lib/contracts/app-change.js';
import type { Capabilities } from '../lib/contracts/account.js';
import type { DesktopStatus } from '../lib/contracts/desktop-status.js';
import type {
  AskRelationships,
  RelationshipAnswer,
  RelationshipRequest,
} from '../lib/contracts/artifacts/relationship-requests.js';
import type {
  ExecuteIntegration,
  IntegrationAnswers,
  IntegrationInput,
} from '../lib/contracts/openclaw/integration.js';
import type { RulesPolicy, RulesQuery } from '../lib/contracts/openclaw/rules.js';
import type { Preferences, PreferencesPatch } from '../lib/contracts/preferences.js';
import type { LegacyReminderInput, ReminderAnswer, ReminderInput } from '../lib/contracts/reception/reminders.js';
import type { DeviceNotificationsAnswer, DeviceNotificationsInput } from '../lib/contracts/reception/signals.js';
import type { UpdateState } from '../lib/contracts/desktop/updates.js';

/**
 * Values are `unknown`, so a handler must check each one before using it. `Answer` is the
 * opposite: its `any` lets the reader use a field that isn't there without a word from the
 * compiler.
 */
type Input = Record<string, unknown>;
type Answer = Record<string, any>;

/**
 * The one table of what the window may ask. The bridge script, the main half and the window's client derive from it.
 * Requests whose service isn't written yet answer `Answer`; give them their own type with the service.
 */
export interface Requests {
  status(): DesktopStatus;
  /**
   * A stage with progress is one string, such as `records:42`. The type accepts any number after
   * the colon, so keeping it a percentage is up to the sender.
   */
  startupStatus(): StartupStage;
  quit(): { quitting: true };
  refreshStatus(): DesktopStatus;
  recoverStorage(): { ready: true };
  /**
   * The two answers are told apart by the key `restarting`, not by a value. A caller has to test
   * for that key before it reads `ready`.
   */
  recoverCredentials(input?: { action?: 'read' | 'restart' }): { ready: boolean } | { restarting: true };
  recoverPreferences(): { ready: boolean };
  preferences(patch: PreferencesPatch): Preferences;
  completeSetup(input?: { prepareOnly?: boolean }): DesktopStatus | { canceled: true };
  feishu(input: LegacyReminderInput): unknown;
  feishuSetup(input: Input): Answer;
  larkSetup(input: Input): Answer;
  notifications(input: ReminderInput): ReminderAnswer;
  deviceNotifications(input: DeviceNotificationsInput): DeviceNotificationsAnswer;
  relationships(input: RelationshipRequest): RelationshipAnswer;
  browserReviews(input: Input): Answer;
  /**
   * This is the union of the answers to all actions, because the table can't tie one action to its
   * own answer.
   */
  agentIntegration(input: IntegrationInput): IntegrationAnswers[IntegrationInput['action']];
  agentRules(input?: RulesQuery): RulesPolicy;
  deliveryMigration(): Answer;
  copy(text: string): { ok: true };
  account(): Answer;
  accountAvatar(): string;
  storage(): { path: string; bytes: number; logBytes: number; formatVersion: 2 };
  /**
   * The revision is required here, while `clearCredentials` lets the caller leave it out.
   */
  clearEventHistory(input: { confirm: boolean; authorization_revision: number }): { ok: true };
  update(input: { action: 'status' | 'check' | 'download' | 'install' | 'apply' }): UpdateState;
  /**
   * The handler in the account part passes on only the address and the key. A `mode` sent by the
   * page has no effect there.
   */
  connect(baseURL: string, key: string, mode?: 'self' | 'official'): { capabilities: Capabilities };
  disconnect(): DesktopStatus;
  clearCredentials(input: { confirm: boolean; authorization_revision?: number }): DesktopStatus;
  official(input?: { action?: 'restart' }): { pending: true };
  api(endpoint: string, data?: unknown): any;
  detectAgent(path?: string | null): { path: string; version: string };
  chooseAgent(): { path: string; version: string } | null;
  start(manual?: boolean): Answer;
  stop(remember?: boolean): void;
  reconnectReceiver(): Answer;
  register(input: Input): { ok: true };
  logs(query?: Input): LogPageAnswer;
  exportLogs(input: { scope: 'all' | 'page'; pageToken?: string }): Answer;
  openURL(address: string): void;
  resolve(task: string, action: 'ack' | 'fail'): Answer;
}

/** With "records": how many percent of the stored records have been verified. */
export type StartupStage = 'ready' | 'keychain' | 'login' | 'service' | 'local' | `records:${number}`;

export interface LogPageAnswer {
  items: Record<string, unknown>[];
  total: number;
  pageBytes: number;
  bytes: number;
  pageToken: string;
}

export type RequestName = keyof Requests;
/**
 * A tuple with names and optional places kept: for `connect` it is the address, the key and an
 * optional mode.
 */
export type RequestArguments<Name extends RequestName> = Parameters<Requests[Name]>;
/**
 * `Awaited` unwraps a promise, so an entry of the table may be declared with or without one and
 * gives the same answer type.
 */
export type RequestAnswer<Name extends RequestName> = Awaited<ReturnType<Requests[Name]>>;

// A record, not a list: the compiler then misses no name.
const names: Record<RequestName, true> = {
  status: true,
  startupStatus: true,
  quit: true,
  refreshStatus: true,
  recoverStorage: true,
  recoverCredentials: true,
  recoverPreferences: true,
  preferences: true,
  completeSetup: true,
  feishu: true,
  feishuSetup: true,
  larkSetup: true,
  notifications: true,
  deviceNotifications: true,
  relationships: true,
  browserReviews: true,
  agentIntegration: true,
  agentRules: true,
  deliveryMigration: true,
  copy: true,
  account: true,
  accountAvatar: true,
  storage: true,
  clearEventHistory: true,
  update: true,
  connect: true,
  disconnect: true,
  clearCredentials: true,
  official: true,
  api: true,
  detectAgent: true,
  chooseAgent: true,
  start: true,
  stop: true,
  reconnectReceiver: true,
  register: true,
  logs: true,
  exportLogs: true,
  openURL: true,
  resolve: true,
};

/**
 * `Object.keys` is typed as plain strings. The cast holds because the record above accepts neither
 * a missing nor an extra name. Freezing keeps an importer from changing the list that others
 * share.
 */
export const requestNames = Object.freeze(Object.keys(names)) as readonly RequestName[];
/**
 * `requestChannel('status')` gives `tavirn:status`. A renamed request therefore changes its
 * channel as well, and both ends must take it from here.
 */
export const requestChannel = (name: RequestName) => `tavirn:${name}`;

/**
 * These share the prefix with the requests, so no request may be called `changed`,
 * `receiver-changed`, `authorization-changed` or `history-changed`.
 */
export const pushChannels = {
  changed: 'tavirn:changed',
  receiver: 'tavirn:receiver-changed',
  authorization: 'tavirn:authorization-changed',
  history: 'tavirn:history-changed',
} as const;

type Unsubscribe = () => void;

/** `window.tavirn` */
export type TavirnBridge = {
  /**
   * The two names left out have call types of their own below. The general form would give the
   * caller just the plain answer type from the table, whatever was asked.
   */
  [Name in Exclude<RequestName, 'relationships' | 'agentIntegration'>]: (
    ...args: RequestArguments<Name>
  ) => Promise<RequestAnswer<Name>>;
} & {
  relationships: AskRelationships;
  agentIntegration: ExecuteIntegration;
  /**
   * Each of these returns the function that ends the subscription. The bridge offers no other way
   * to remove a listener, so the page has to keep it.
   */
  onChanged(listener: (change: AppChange) => void): Unsubscribe;
  onReceiverChanged(listener: () => void): Unsubscribe;
  onHistoryChanged(listener: (revision: number, preview: null) => void): Unsubscribe;
  onAuthorizationChanged(listener: () => void): Unsubscribe;
};

/** `window.tavirnWindow` */
export interface WindowFacts {
  /** macOS draws its window buttons over the page. */
  nativeControlsOverlay: boolean;
  /** How the page looks until it has read the status. */
  theme?: Preferences['theme'];
  /**
   * May be missing, like the theme, so the page needs a default for both.
   */
  locale?: string;
}
