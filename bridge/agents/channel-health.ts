import { codeOf } from '../../app/lib/contracts/failure.js';
import type { Now } from '../../app/lib/contracts/time.js';
import type { Say } from '../desktop/status-lines.js';

/** These are about the agent as a whole, not about one conversation. */
const outages = new Set(['original_session_unavailable', 'openclaw_local_gateway_required']);
const patience = 60_000;

interface Outage {
  since: number;
  told: boolean;
  /** What has asked for the agent. */
  works: Set<string>;
}

export type ChannelHealth = ReturnType<typeof createChannelHealth>;

/** Tells when an agent can't be reached for a minute although feedback waits for it, and when that is over. */
export function createChannelHealth({ say, now }: { say: Say; now: Now }) {
  const out = new Map<string, Outage>();

  function end(module: string): void {
    if (out.get(module)?.told) say({ module, status: 'healthy' });
    out.delete(module);
  }

  return {
    async watch(module: string, work: string, check: Promise<void>): Promise<void> {
      let error = '';
      try {
        return await check;
      } catch (failure) {
        error = codeOf(failure);
        throw failure;
      } finally {
        if (!outages.has(error)) end(module);
        else {
          const outage = out.get(module) ?? { since: now(), told: false, works: new Set() };
          out.set(module, outage);
          outage.works.add(work);
          if (!outage.told && now() - outage.since >= patience) say({ module, error });
          outage.told ||= now() - outage.since >= patience;
        }
      }
    },

    /** Only this work isn't over. Nobody misses an agent for which none of it has asked. */
    keep(open: readonly string[]): void {
      for (const [module, { works }] of out) if (!open.some((work) => works.has(work))) end(module);
    },
  };
}
