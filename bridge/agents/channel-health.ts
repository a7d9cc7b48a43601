import { codeOf } from '../../app/lib/contracts/failure.js';
import type { Now } from '../../app/lib/contracts/time.js';
import type { Say } from '../desktop/status-lines.js';

/** These are about the agent as a whole, not about one conversation. */
const outages = new Set(['original_session_unavailable', 'openclaw_local_gateway_required']);
const patience = 60_000;

export type ChannelWatch = ReturnType<typeof createChannelHealth>;

/** Tells when an agent can't be reached for a minute although feedback waits for it, and when it is back. */
export function createChannelHealth({ say, now }: { say: Say; now: Now }) {
  const out = new Map<string, { since: number; told: boolean }>();

  return async function watch(module: string, check: Promise<void>): Promise<void> {
    let error = '';
    try {
      return await check;
    } catch (failure) {
      error = codeOf(failure);
      throw failure;
    } finally {
      const outage = out.get(module) ?? { since: now(), told: false };
      if (!outages.has(error)) {
        if (outage.told) say({ module, status: 'healthy' });
        out.delete(module);
      } else {
        out.set(module, outage);
        if (!outage.told && now() - outage.since >= patience) say({ module, error });
        outage.told ||= now() - outage.since >= patience;
      }
    }
  };
}
