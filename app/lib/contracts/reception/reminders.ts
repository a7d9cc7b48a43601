import type { DisplayLocale, ProfileView } from '../profile.js';

/**
 * Messages on Feishu and Lark about new events. This application keeps what to send to whom in `policy.json`; the
 * Bridge writes a notice for each event beside it, and sends.
 */

export type ReminderProvider = 'feishu' | 'lark';

export interface ReminderPolicy {
  version: 1;
  enabled: boolean;
  /** "record" leaves out what an agent handles. */
  scope: 'record' | 'all';
  /** Absent for "detail". */
  template?: 'detail' | 'compact';
  /** One at most is ever made. */
  targets: ReminderTarget[];
  /** For people, who read reminders in the language of their account. */
  accountLocale?: DisplayLocale;
}

export interface ReminderTarget {
  /** 64 hexadecimal digits. */
  id: string;
  /** The account's own receiver app, another app, or a group's bot. */
  kind: 'existing' | 'app' | 'webhook';
  /** Absent for "feishu". */
  provider?: ReminderProvider;
  enabled: boolean;
  appId?: string;
  receiver?: 'open_id' | 'email' | 'chat_id';
  address?: string;
  /** Tells one destination from another, as 64 hexadecimal digits. */
  key: string;
  name: string;
  /** The destination as people know it. */
  location: string;
  locale?: 'account' | DisplayLocale;
  /** Stands before each message of a bot. */
  prefix?: string;
  /** Names the file of its credential; none for the account's own app. */
  credentialRef?: string;
  test?: { status: 'sent' | 'failed' | 'uncertain'; error: string; updated: number };
}

export type ReminderCredential = { secret: string } | { webhook: string; signing: string };

export type ReminderProfile = Pick<
  ProfileView,
  'baseURL' | 'spaceId' | 'accountId' | 'deviceId' | 'feishu' | 'lark' | 'accountLocale' | 'notificationsReset'
>;

export interface ReminderSettings {
  enabled?: boolean;
  scope?: ReminderPolicy['scope'];
  template?: ReminderPolicy['template'];
}

/** What the window asks. Which members count depends on the action. */
export interface ReminderInput extends ReminderSettings {
  action: keyof ReminderAnswers;
  id?: string;
  settings?: ReminderSettings;
  provider?: ReminderProvider;
  kind?: ReminderTarget['kind'];
  appId?: string;
  secret?: string;
  /** The token of a person or group that a lookup found. */
  choice?: string;
  openId?: string;
  email?: string;
  mobile?: string;
  cursor?: string;
  webhook?: string;
  signing?: string;
  prefix?: string;
  name?: string;
  locale?: ReminderTarget['locale'];
  /** A notice and what became of its message. */
  event?: string;
  outcome?: 'retry' | 'ack' | 'fail';
}

export interface ReminderChoice {
  token: string;
  name: string;
  expiresAt: number;
}

/** One message about one event, and what became of it. */
export interface ReminderResult {
  id: string;
  notification_event: string;
  notification_destination: string;
  target_type: ReminderProvider;
  destination_name: string;
  /** The name was made up from the address. */
  generated_destination_name: boolean;
  status: string;
  last_error: string;
  /** Unix seconds. */
  updated_at: number | undefined;
}

export interface ReminderStatus {
  enabled: boolean;
  scope: ReminderPolicy['scope'];
  template: 'detail' | 'compact';
  targets: (Omit<ReminderTarget, 'key' | 'address' | 'credentialRef'> & {
    lastResult?: ReminderResult;
    /** Nobody knows whether an earlier message arrived. */
    blocked: boolean;
    /** The account's app is gone. */
    unavailable: boolean;
  })[];
  applications: { id: string; provider: ReminderProvider; name: string; generated_name: boolean }[];
  /** The latest twelve. */
  recent: (ReminderResult & { event_id: string; title: string })[];
}

export interface ReminderAnswers {
  status: ReminderStatus;
  save: ReminderStatus;
  policy: ReminderStatus;
  toggle: ReminderStatus;
  remove: ReminderStatus;
  test: ReminderStatus;
  lookup: ReminderChoice;
  groups: { items: ReminderChoice[]; cursor: string };
  delivery: { ok: true };
}

export type ReminderAnswer = ReminderAnswers[keyof ReminderAnswers];

/** The older commands for the account's one Feishu app. */
export interface LegacyReminderInput {
  action: 'configure' | 'lookup' | 'test';
  appId?: string;
  secret?: string;
  mobile?: string;
  /** The recipient of a test. */
  id?: string;
}
