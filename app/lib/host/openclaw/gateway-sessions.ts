import { Failure } from '../../contracts/failure.js';
import { openClawLimits } from './command-line.js';

/** A row as the gateway gives it. */
export interface GatewaySession {
  sessionId?: unknown;
  key?: unknown;
}

const pageSize = 1000;

export interface GatewaySessions {
  sessions: (GatewaySession | null)[];
  /** There may be more than one call can list. */
  complete: boolean;
}

export const incompleteList = () => new Failure('openclaw_session_list_incomplete');

/**
 * The conversations of OpenClaw's gateway, or those with a text in their id or name. `ask` runs its command line and
 * gives the JSON that it prints.
 */
export async function readGatewaySessions(
  ask: (args: string[]) => Promise<any>,
  search?: string,
): Promise<GatewaySessions> {
  const params = JSON.stringify({ limit: pageSize, includeDerivedTitles: false, includeLastMessage: false, search });
  const list = ['gateway', 'call', 'sessions.list', '--params', params, '--json'];
  const page = await ask([...list, '--timeout', String(openClawLimits.gateway)]);
  const { sessions, count, hasMore, nextCursor, nextOffset } = page ?? {};
  if (!Array.isArray(sessions) || sessions.length !== count) throw incompleteList();
  return { sessions, complete: count < pageSize && !hasMore && !nextCursor && !nextOffset };
}

interface Turn {
  sessionId: string;
  message: string;
  /** Seconds that the agent may take. */
  timeout: number;
  /** The gateway takes no two messages with the same. */
  idempotencyKey: string;
}

/** The command that gives a message to a conversation and ends with the agent's turn. */
export function turnCommand({ sessionId, message, timeout, idempotencyKey }: Turn): string[] {
  const params = { sessionId, message, timeout, idempotencyKey, deliver: false };
  const call = ['gateway', 'call', 'agent', '--params', JSON.stringify(params), '--expect-final', '--json'];
  return [...call, '--timeout', String(timeout * 1000 + openClawLimits.gateway)];
}

/** Milliseconds that such a command may take. */
export const turnLimit = (timeout: number): number => timeout * 1000 + openClawLimits.gateway + openClawLimits.usual;
