import type { Agent } from 'node:https';

/** Only what is used here: the library's own types are so many that each check would take seconds longer. */
export interface EventConnection {
  getConnectionStatus(): { state: 'connecting' | 'connected' | 'reconnecting' | 'idle' | 'failed' };
  close(options: { force: boolean }): void;
}

export function openEventConnection(options: {
  appId: string;
  secret: string;
  origin: string;
  /** For its socket. */
  agent?: Agent;
  /** An event is acknowledged when it has resolved. */
  handlers: Record<string, (event: any) => Promise<void>>;
  /** Posts JSON and gives the parsed answer. */
  post(url: string, data: unknown): Promise<unknown>;
}): EventConnection;
