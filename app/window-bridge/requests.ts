/*
 * Defines what window and main process say to each other, as types and as names. The argument and
 * answer types and the window's promise-returning functions are computed from the Requests
 * interface, while the `names` record carries the same keys into the running program, where types
 * no longer exist. A request travels on its own channel and gets an answer; the push channels
 * carry hints the other way, without one.
 */
import type { AppChange } from '../lib/contracts/app-change.js';
import type { AccountOverview, Capabilities } from '../lib/contracts/account.js';
import type { RelationshipAnswers, RelationshipRequest } from '../lib/contracts/artifacts/relationship-requests.js';
import type { DesktopStatus, StartupStage } from '../lib/contracts/desktop-status.js';
import type { LogExport, LogPage, LogQuery } from '../lib/contracts/desktop/diagnostics.js';
import type { UpdateState } from '../lib/contracts/desktop/updates.js';
import type {
  ExecuteIntegration,
  IntegrationAnswers,
  IntegrationInput,
} from '../lib/contracts/openclaw/integration.js';
import type { RulesPolicy, RulesQuery } from '../lib/contracts/openclaw/rules.js';
import type { Preferences, PreferencesPatch } from '../lib/contracts/preferences.js';
import type { DeliveryMode, StartAnswer } from '../lib/contracts/reception/receiving.js';
import type { LegacyReminderInput, ReminderAnswers, ReminderInput } from '../lib/contracts/reception/reminders.js';
import type { DeviceNotificationsAnswer, DeviceNotificationsInput } from '../lib/contracts/reception/signals.js';
import type { ReceiverAppInput, ReceiverAppState } from '../lib/contracts/sources/receiver-apps.js';
import type { ReviewAnswers, ReviewInput } from '../lib/contracts/sources/reviews.js';
import type { LocalData } from '../lib/contracts/storage/local-data.js';
import type { RecoverStorage } from '../lib/contracts/storage/recovery.js';
import type { AskByAction, AskService } from '../lib/contracts/service-answers.js';

type Input = Record<string, unknown>;

/** The one table of what the window may ask. The bridge script, the main half and the window's client derive from it. */
export interface Requests {
  /**
   * Answers are written without promises: a handler may give its answer directly or as a promise,
   * and TavirnBridge adds the promise on the window's side.
   */
  status(): DesktopStatus;
  startupStatus(): StartupStage;
  /**
   * Like startupStatus, this runs without waiting for the start-up, so the window can still quit
   * when that hangs or has failed.
   */
  quit(): { quitting: true };
  refreshStatus(): DesktopStatus;
  /**
   * One of the few requests still admitted after a failed storage migration; otherwise the window
   * couldn't ask for the recovery.
   */
  recoverStorage(input?: RecoverStorage): { ready: true };
  /**
   * Without an action it counts as a read. A read may join a credential recovery under way
   * although admission is closed; `restart` is then refused with
   * `connection_operation_in_progress`.
   */
  recoverCredentials(input?: { action?: 'read' | 'restart' }): { ready: boolean } | { restarting: true };
  recoverPreferences(): { ready: boolean };
  preferences(patch: PreferencesPatch): Preferences;
  completeSetup(input?: { prepareOnly?: boolean }): DesktopStatus | { canceled: true };
  /** The first form of `notifications`. No screen asks for it any more; an older window may. */
  feishu(input: LegacyReminderInput): unknown;
  feishuSetup(input?: ReceiverAppInput): ReceiverAppState;
  larkSetup(input?: ReceiverAppInput): ReceiverAppState;
  /**
   * Indexing with the union of actions gives the union of all answers, which is as exact as a
   * handler's type gets here. AskPrecisely replaces this form for the window.
   */
  notifications(input: ReminderInput): ReminderAnswers[ReminderInput['action']];
  deviceNotifications(input: DeviceNotificationsInput): DeviceNotificationsAnswer;
  relationships(input: RelationshipRequest): RelationshipAnswers[RelationshipRequest['action']];
  browserReviews(input: ReviewInput): ReviewAnswers[ReviewInput['action']];
  agentIntegration(input: IntegrationInput): IntegrationAnswers[IntegrationInput['action']];
  agentRules(input?: RulesQuery): RulesPolicy;
  /** No screen asks for it yet; a later window may. */
  deliveryMigration(): DeliveryMode;
  copy(text: string): { ok: true };
  account(): AccountOverview;
  accountAvatar(): string;
  storage(): LocalData;
  clearEventHistory(input: { confirm: boolean; authorization_revision: number }): { ok: true };
  update(input: { action: 'status' | 'check' | 'download' | 'install' | 'apply' }): UpdateState;
  /**
   * This and the next three don't wait for the login check, so the account can be changed while
   * the stored login is still in question.
   */
  connect(baseURL: string, key: string, mode?: 'self' | 'official'): { capabilities: Capabilities };
  disconnect(): DesktopStatus;
  clearCredentials(input: { confirm: boolean; authorization_revision?: number }): DesktopStatus;
  official(input?: { action?: 'restart' }): { pending: true };
  api(endpoint: string, data?: unknown): unknown;
  detectAgent(path?: string | null): { path: string; version: string };
  /** No screen asks for it yet; a later window may. */
  chooseAgent(): { path: string; version: string } | null;
  start(manual?: boolean): StartAnswer;
  stop(remember?: boolean): void;
  reconnectReceiver(): StartAnswer;
  /** No screen asks for it yet; a later window may. */
  register(input: Input): { ok: true };
  logs(query?: LogQuery): LogPage;
  exportLogs(input: { scope: 'all' | 'page'; pageToken?: string }): LogExport;
  openURL(address: string): void;
  resolve(task: string, action: 'ack' | 'fail'): { ok: true };
}

/**
 * A method added to Requests widens this union, and the program doesn't compile until `names` and
 * the handlers have it, too.
 */
export type RequestName = keyof Requests;
/**
 * For `connect` this is a tuple of two strings and an optional mode, so the handler and the
 * window's function take the same arguments in the same order.
 */
export type RequestArguments<Name extends RequestName> = Parameters<Requests[Name]>;
/**
 * Awaited leaves a plain answer as it is and would unwrap a promise, so TavirnBridge never
 * describes a promise within a promise.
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
 * Object.keys is typed as string[], so the cast brings the names back; it holds because the record
 * admits no other key. Frozen, since everyone who imports the list shares one array.
 */
export const requestNames = Object.freeze(Object.keys(names)) as readonly RequestName[];
/**
 * Both ends have to arrive at the same string: `status` becomes `tavirn:status`.
 */
export const requestChannel = (name: RequestName) => `tavirn:${name}`;

/**
 * These share their prefix with the requests, so a request named `changed` would end up on the
 * first of these channels. The forwarder sends `changed` for each change it passes on and then the
 * special channel that fits its type: `receiver.changed` arrives on two channels.
 */
export const pushChannels = {
  changed: 'tavirn:changed',
  receiver: 'tavirn:receiver-changed',
  authorization: 'tavirn:authorization-changed',
  history: 'tavirn:history-changed',
} as const;

type Unsubscribe = () => void;

/** Requests whose answer depends on what is asked. */
interface AskPrecisely {
  agentIntegration: ExecuteIntegration;
  api: AskService;
  browserReviews: AskByAction<ReviewInput, ReviewAnswers>;
  notifications: AskByAction<ReminderInput, ReminderAnswers>;
  relationships: AskByAction<RelationshipRequest, RelationshipAnswers>;
}

/** `window.tavirn` */
export type TavirnBridge = {
  /**
   * The names in AskPrecisely are left out here. Otherwise the intersection would make both forms
   * overloads, and a call could settle for the broad union of answers.
   */
  [Name in Exclude<RequestName, keyof AskPrecisely>]: (...args: RequestArguments<Name>) => Promise<RequestAnswer<Name>>;
} & AskPrecisely & {
    /**
     * Hears the changes that the other three report as well, so a page that listens to both learns
     * of one change twice.
     */
    onChanged(listener: (change: AppChange) => void): Unsubscribe;
    onReceiverChanged(listener: () => void): Unsubscribe;
    /**
     * The revision is the login revision read when the hint is sent, not when the events changed.
     */
    onHistoryChanged(listener: (revision: number, preview: null) => void): Unsubscribe;
    onAuthorizationChanged(listener: () => void): Unsubscribe;
  };

/** `window.tavirnWindow` */
export interface WindowFacts {
  /** macOS draws its window buttons over the page. */
  nativeControlsOverlay: boolean;
  /** How the page looks until it has read the status. */
  theme?: Preferences['theme'];
  locale?: string;
}
