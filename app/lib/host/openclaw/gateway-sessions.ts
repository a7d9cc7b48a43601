import { Failure } from '../../contracts/failure.js';

/** A row as the gateway gives it. */
export interface GatewaySession {
  sessionId?: unknown;
  key?: unknown;
}

const pageSize = 1000;

interface GatewaySessions {
  sessions: (GatewaySession | null)[];
  /** There may be more than one call can list. */
  complete: boolean;
}

export const incompleteList = () => new Failure('openclaw_session_list_incomplete');

/** The conversations of OpenClaw's gateway. `ask` runs its command line and gives the JSON that it prints. */
export async function readGatewaySessions(ask: (args: string[]) => Promise<any>): Promise<GatewaySessions> {
  const params = JSON.stringify({ limit: pageSize, includeDerivedTitles: false, includeLastMessage: false });
  const page = await ask(['gateway', 'call', 'sessions.list', '--params', params, '--json', '--timeout', '10000']);
  const { sessions, count, hasMore, nextCursor, nextOffset } = page ?? {};
  if (!Array.isArray(sessions) || sessions.length !== count) throw incompleteList();
  return { sessions, complete: count < pageSize && !hasMore && !nextCursor && !nextOffset };
}
