import type { DocumentSource } from './connections-state.js';

/** The user's own Feishu or Lark app, which receives comments: made by a QR code, or bound by hand. */
export type ReceiverAppInput =
  | { action: 'status' | 'poll' | 'verify' }
  /** Leaves a code that still holds as it is, unless it is to be replaced. */
  | { action: 'begin'; refresh?: boolean }
  | { action: 'bind'; appId: string; secret: string }
  /** Feishu only. */
  | { action: 'notifications'; enabled: boolean }
  | { action: 'disconnect'; appId: string; confirm: true };

/** A registration that waits for the user's yes on the platform. Its device code never leaves this process. */
export interface PendingRegistration {
  version: number;
  provider?: 'feishu' | 'lark';
  /** Which brand's accounts are asked. */
  pollProvider?: 'feishu' | 'lark';
  deviceCode: string;
  verificationURL: string;
  /** Unix milliseconds, like `nextPoll`. */
  expiresAt: number;
  /** Seconds. */
  interval: number;
  nextPoll: number;
}

/** What every action answers. */
export interface ReceiverAppState {
  pending: boolean;
  /** These three while it is pending. */
  verificationURL?: string;
  expiresAt?: number;
  /** A picture of the address, as a data URL. */
  qr?: string;
  expired?: boolean;
  configured: boolean;
  source?: DocumentSource;
  documents: Record<string, unknown>;
  /** The code of the last failed action. */
  authorizationError: string;
}
