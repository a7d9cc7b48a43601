import { str } from '../../app/lib/domain/facts.js';
import { readArtifactBindingByID } from '../../app/lib/repositories/artifacts/artifact-store.js';
import type { Arrival, Ledger, Place } from '../store/ledger.js';
import type { Target } from '../store/records.js';
import { discussionOf, feedbackOf, type Payload } from './feedback.js';
import { weight } from './message.js';

export type Incoming = Omit<Arrival, 'place'>;

/** Takes feedback from every road and says where it goes: to which conversation, and together with what. */
export function createIntake({ statePath, ledger }: { statePath: string; ledger: Pick<Ledger, 'take'> }) {
  function targetOf({ binding_id, binding_version, object }: Payload): Target | null {
    const binding = readArtifactBindingByID(statePath, str(binding_id));
    if (!binding || binding_version !== 1 || binding.object.externalId !== object?.externalId) return null;
    const { session_id, agent_id, work_context } = binding;
    return { session_id, agent_id, ...(work_context && { work_context }) };
  }

  return {
    take(arrivals: readonly Incoming[]): void {
      const targets = new Map<string, Target | null>();
      const known = (payload: Payload) => {
        const route = `${payload.binding_id} ${payload.object?.externalId}`;
        if (!targets.has(route)) targets.set(route, targetOf(payload));
        return targets.get(route)!;
      };
      ledger.take(arrivals.map((arrival) => ({ ...arrival, place: placeOf(arrival.payload, known) })));
    },
  };
}

/** Null for what no agent handles. */
export function placeOf(payload: Payload, targetOf: (payload: Payload) => Target | null): Place | null {
  const feedback = feedbackOf(payload);
  if (feedback.length === 0) return null;
  const target = targetOf(payload);
  return {
    // One that the service got wrong would hold back all others, again and again.
    binding_id: str(payload.binding_id),
    artifact: str(payload.object?.externalId),
    discussion: discussionOf(payload, feedback),
    conversation: (target && conversationOf(target)) ?? `binding:${payload.binding_id}`,
    target,
    size: weight(feedback),
  };
}

/** The same for all that goes to one conversation. */
export function conversationOf({ session_id, work_context }: Target): string {
  const { runtime = 'openclaw', instanceId = '', conversationRef = session_id } = work_context ?? {};
  return [runtime, instanceId, conversationRef].join(':');
}
