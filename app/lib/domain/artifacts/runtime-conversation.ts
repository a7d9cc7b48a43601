/*
 * Decides whether two work contexts belong to one conversation by comparing their canonical text,
 * leaving out the session where the runtimes change it.
 */
import type { WorkContext } from '../../data-contracts/index.js';
import { canonicalText } from '../facts.js';
import { agentFacts } from '../runtimes/agents.js';

/** Whether both contexts name one conversation; without a context it lives in OpenClaw. */
export function sameRuntimeConversation(saved: WorkContext | undefined, current: WorkContext | undefined): boolean {
  return canonicalText(withoutSegment(saved, current)) === canonicalText(withoutSegment(current, saved));
}

function withoutSegment(context: WorkContext | undefined, other: WorkContext | undefined): WorkContext | undefined {
  // Both sides must qualify. If one lacks a `sessionRef`, neither is blanked and the difference
  // counts.
  const continued = [context, other].every((one) => agentFacts(one?.runtime)?.changesSession && one?.sessionRef);
  return continued ? { ...context!, sessionRef: '' } : context;
}
