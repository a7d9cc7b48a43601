export type StartAnswer =
  | { running: true }
  | { running: false; maintenance?: true; retrying?: true }
  | { canceled: true }
  | { maintenance: true };

/** How the running receiver gets on, as its own lines tell. */
export interface ReceiverHealth {
  service: ServiceHealth;
  /** The open errors of agent channels, Feishu and push. */
  channels: Record<string, { error: string; lastErrorAt: string }>;
}

export interface ServiceHealth {
  /** "checking" until something is confirmed; "reconnecting" while the open failure passes by itself. */
  state: 'checking' | 'healthy' | 'reconnecting' | 'error';
  error: string;
  stage: string;
  taskID?: string;
  /** How often in a row the open failure has come. */
  retryAttempt?: number;
  retryStartedAt?: string | null;
  lastSuccessAt: string | null;
  lastReceiveAt: string | null;
  lastErrorAt: string | null;
}

/** Empty until the push connection has said something. */
export interface PushHealth {
  error?: string;
  phase?: string;
  duration_ms?: number;
  connection_ms?: number;
  retryAttempt?: number;
  /** Unix milliseconds, like the next one. */
  retryStartedAt?: number | null;
  nextRetryAt?: number | null;
  checkedAt?: string;
  lastConnectedAt?: string;
}

/** Why receiving was given up until the user starts it again. */
export interface ReceivingFailure extends Partial<Omit<ServiceHealth, 'state'>> {
  state: 'error';
  error: string;
  lastErrorAt: string;
  /** Absent for the service itself. */
  target?: 'push';
  phase?: string;
  duration_ms?: number;
  connection_ms?: number;
}

/** Where the account's feedback is delivered from. */
export interface DeliveryMode {
  mode: 'cloud' | 'migrating' | 'local';
  /** Sent back with each step. */
  version?: number;
  /** Deliveries of the service that aren't over. */
  inFlight?: { unknown?: boolean }[];
}
