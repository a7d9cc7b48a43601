import type { SignalSource } from '../bridge.js';

/** What the hosted service keeps until this device has it, in the order in which it is pulled. */
export const signalSources = ['github', 'collaboration', 'gmail', 'share'] as const satisfies readonly SignalSource[];

export const isSignalSource = (value: unknown): value is SignalSource =>
  signalSources.some((source) => source === value);

/** One saved piece of feedback as it came, with the provider's own fields. Times are Unix seconds. */
export interface SignalRecord {
  /** 32 hexadecimal digits. */
  id: string;
  provider: string;
  received_at: number;
  /** The verified binding of its artifact on this device, if there was one when it came. */
  local_binding_id?: string;
  /** In its place that of an earlier identity of this computer, under which feedback reached nobody any more. */
  former_binding_id?: string;
  /** The user has cleared the history since. */
  hidden?: true;
  [field: string]: any;
}

/** One notification of the system, without its content. */
export interface SystemNotificationRecord {
  /** 64 hexadecimal digits. */
  id: string;
  /** The application's bundle identifier. */
  app: string;
  /** Unix seconds, with a fraction. */
  time: number;
  rowid?: number;
}

export const notificationPlatforms = ['mac-notifications', 'iphone-notifications'] as const;
export type NotificationPlatform = (typeof notificationPlatforms)[number];

/** The fence of a pull or a collection: aborted, and failing, once somebody else is in charge. */
export interface ReceptionJob {
  readonly signal: AbortSignal;
  assertCurrent(): void;
}

/** What the hosted service offers in signals. */
export interface SignalCapabilities {
  push: boolean;
  github: boolean;
  githubUpdates: boolean;
  collaboration: boolean;
  workspace: boolean;
  batch: boolean;
  browserMark: boolean;
  markLocalImages: boolean;
  gmail: boolean;
  share: boolean;
}

/** Reads what a device has been notified of since. Without `apps`, of every application. */
export type NotificationReader = (options?: {
  apps?: readonly string[];
  since?: number;
  rowid?: number;
}) => Promise<SystemNotificationRecord[]>;

export interface DeviceNotificationsInput {
  provider: NotificationPlatform;
  action: 'status' | 'recheck' | 'configure' | 'permissions';
  /** For "configure". */
  enabled?: boolean;
  /** The login that the window last saw. */
  authorization_revision: number;
}

export interface DeviceNotificationsAnswer {
  enabled: boolean;
  /** Settings of an older version, which list applications. */
  legacy_scope: boolean;
  /** "ready", "unchecked", or why the notifications can't be read. */
  status: string;
}

/** What was shared to Tavirn from another application on this Mac. */
export interface Share {
  /** Possibly empty, like the others. */
  url: string;
  title: string;
  text: string;
  requestId: string;
}
