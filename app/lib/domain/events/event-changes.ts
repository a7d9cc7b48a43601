import type { DeliveryTarget, EventBody } from '../../data-contracts/index.js';
import { digest } from '../facts.js';
import { targetState } from './target-history.js';

/** Delivery attempts by target id. */
export type Attempts = Readonly<Record<string, number>>;

/** Target ids come from outside. */
export function attemptsOf(attempts: Attempts | null | undefined, target: string): number | undefined {
  return attempts && Object.hasOwn(attempts, target) ? attempts[target] : undefined;
}

/** The latest that is known of a target. */
export interface TargetHead {
  observed_at: number;
  attempts: number | null;
}

/** What an earlier observation said of the deliveries. */
export interface FormerStep {
  recorded_at: number | null;
  event: Pick<EventBody, 'targets'>;
  attempts: Attempts | null;
}

/** What was known of an event before an observation. */
export interface KnownEvent {
  /** The current record. */
  event?: EventBody;
  heads: ReadonlyMap<string, TargetHead>;
  /** All observations, in history order. Only a late one asks for them. */
  history: () => readonly FormerStep[];
}

export interface EventChanges {
  /** The targets that moved. */
  targets: string[];
  attempts: Map<string, number>;
  /** Those of which nothing later is known. */
  heads: Map<string, TargetHead>;
}

/**
 * When the facts of a target were seen. A derived event repeats stored facts,
 * so whatever was seen of them since is no newer than it.
 */
export function seenAt(event: EventBody, target: DeliveryTarget, head: TargetHead | undefined): number {
  const own = target.observed_at ?? event.observed_at ?? 0;
  return event.capture_origin === 'derived_observation' ? Math.max(own, head?.observed_at ?? 0) : own;
}

/** What an observation changes of an event's deliveries. `given`: the attempts that came with it. */
export function changesOf(event: EventBody, given: Attempts, known: KnownEvent): EventChanges {
  const changes: EventChanges = { targets: [], attempts: new Map(), heads: new Map() };
  for (const target of event.targets) {
    const head = known.heads.get(target.id);
    const at = seenAt(event, target, head);
    const before = stepBefore(event, target, at, known);
    const attempts = attemptsOf(given, target.id) ?? before.attempts;
    if (attempts !== null) changes.attempts.set(target.id, attempts);
    const same = before.target && digest(targetState(before.target)) === digest(targetState(target));
    if (!same || attempts !== before.attempts) changes.targets.push(target.id);
    if (!head || at >= head.observed_at) changes.heads.set(target.id, { observed_at: at, attempts });
  }
  return changes;
}

/** A late commit is compared with what was known at its own time. */
function stepBefore({ capture_origin }: EventBody, { id }: DeliveryTarget, at: number, known: KnownEvent) {
  const head = known.heads.get(id);
  const current = known.event?.targets.find((target) => target.id === id);
  if (capture_origin !== 'source_commit' || at >= (head?.observed_at ?? current?.observed_at ?? 0)) {
    return { target: current, attempts: head?.attempts ?? null };
  }
  const targetIn = ({ event }: FormerStep) => event.targets.find((target) => target.id === id);
  const then = known.history().findLast((step) => (step.recorded_at ?? 0) <= at && targetIn(step));
  return { target: then && targetIn(then), attempts: attemptsOf(then?.attempts, id) ?? null };
}
