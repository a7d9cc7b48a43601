import type { RuntimeRow } from '../desktop-status.js';
import type { NativeUpdatePlan } from './plugin-releases.js';

/** What `{ runtime, action, … }` to "/api/v1/runtimes" answers, by action. */
export interface RuntimeAnswers extends ConnectionAnswers {
  detect: { version: string };
  'check-update': Pick<NativeUpdatePlan, 'status' | 'version' | 'revision'>;
  'refresh-updates': NativeUpdatePlan;
  /** All installations, like after every change of one. */
  update: RuntimeRow[];
  toggle: RuntimeRow[];
  install: RuntimeRow[];
  'set-access': void;
}

/** Those about the connections of one agent. */
export interface ConnectionAnswers {
  list: ConnectionRow[];
  scan: FoundConnection[];
  add: AddedConnection;
  'repair-connection': RepairedConnection | undefined;
  rename: void;
  'toggle-connection': void;
  'remove-connection': void;
  'start-connection-check': StartedCheck;
  'connection-check-status': CheckStatus;
  conversations: { id: string; label: string }[];
  'test-message': StartedTest;
  'test-status': TestStatus;
}

export type ConnectionAction = keyof ConnectionAnswers;

export type ConnectionKind = 'cli' | 'desktop' | 'gateway' | 'web';

/** One way of reaching an agent. */
export interface ConnectionRow {
  connectionId: string;
  runtime: string;
  kind: ConnectionKind;
  /** '' until the user gives it one. */
  name: string;
  profile?: string;
  enabled: boolean;
  ready: boolean;
  error: string;
  /** What the user runs to start the local workbench. */
  launchCommand?: string;
}

/** An environment on this computer that can become a connection. */
export interface FoundConnection {
  id: string;
  kind: ConnectionKind;
  version?: string;
  profile?: string;
  installed?: boolean;
  /** The user starts its workbench by hand. */
  launchRequired?: boolean;
  /** It is there, but its plugin is for another version. */
  refreshRequired?: boolean;
}

export interface AddedConnection {
  connectionId: string;
  existing?: boolean;
}

/** OpenClaw may still have to load what was installed; `reloadIssue` is the code that tells why. */
export interface RepairedConnection {
  reloadRequired?: boolean;
  activationPending?: boolean;
  reloadIssue?: string | null;
}

/** The agent proves the connection by sending back the id. */
export interface StartedCheck {
  testId: string;
  /** Unix milliseconds. */
  expiresAt: number;
  status: 'pending';
}

export interface CheckStatus {
  status: 'pending' | 'ok' | 'error' | 'expired';
  /** Tavirn has sent a message of its own into the conversation. */
  queued?: boolean;
  error?: string;
}

export interface StartedTest {
  testId: string;
  status: 'pending';
}

/** Anything but "pending" is final, and only "ok" is a success. */
export interface TestStatus {
  status: string;
  error?: string;
}
