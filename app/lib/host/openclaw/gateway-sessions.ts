import { Failure } from '../../contracts/failure.js';

/** A row as the gateway gives it. */
export interface GatewaySession {
  sessionId?: unknown;
  key?: unknown;
}

const pageSize = 1000;

/** All conversations of OpenClaw's gateway. `ask` runs its command line and gives the JSON that it prints. */
export async function readGatewaySessions(ask: (args: string[]) => Promise<any>): Promise<(GatewaySession | null)[]> {
  const params = JSON.stringify({ limit: pageSize, includeDerivedTitles: false, includeLastMessage: false });
  const page = await ask(['gateway', 'call', 'sessions.list', '--params', params, '--json', '--timeout', '10000']);
  const { sessions, count, hasMore, nextCursor, nextOffset } = page ?? {};
  const complete = Array.isArray(sessions) && sessions.length === count && count < pageSize;
  if (!complete || hasMore || nextCursor || nextOffset) throw new Failure('openclaw_session_list_incomplete');
  return sessions as GatewaySession[];
}
