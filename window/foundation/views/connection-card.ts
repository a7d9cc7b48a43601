import type { Permission } from '../../../app/lib/contracts/sources/connections-state.js';
import type { Tone } from './receiving.js';

export interface ConnectionCard {
  id: string;
  /** An account, an app or an instance is connected. */
  connected: boolean;
  /** Feedback arrives now. */
  ready: boolean;
  attention: boolean;
  issue: string;
  status: string;
  tone: Tone;
  cta: string;
  identity: string;
  /** What is received. */
  scope?: string;
  permissions?: Permission[];
  checked_at?: unknown;
  healthDetail?: string;
}

export type Localize = (text: string) => string;
