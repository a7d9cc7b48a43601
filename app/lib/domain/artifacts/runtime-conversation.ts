import type { WorkContext } from '../../data-contracts/index.js';
import { canonicalText } from '../facts.js';

/** Whether both contexts name one conversation; without a context it lives in OpenClaw. */
export function sameRuntimeConversation(saved: WorkContext | undefined, current: WorkContext | undefined): boolean {
  return canonicalText(withoutSegment(saved, current)) === canonicalText(withoutSegment(current, saved));
}

/** A Hermes conversation goes on in new sessions. Its plugin has checked that they descend from the first. */
function withoutSegment(context: WorkContext | undefined, other: WorkContext | undefined): WorkContext | undefined {
  const continued = [context, other].every((one) => one?.runtime === 'hermes' && one.sessionRef);
  return continued ? { ...context!, sessionRef: '' } : context;
}
