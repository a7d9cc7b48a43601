import { Failure } from '../contracts/failure.js';
import type { Scope } from './records.js';
import { eventDigest, eventOf } from './v2.js';
import { validateRecord as validateWorkspace } from './workspace-v2.js';

/* Released: never edit it. */

const nativeRuntimes = ['deepseek-harness', 'opencode'];
/** An older runtime with the same rules: the newer ones are checked in its name. */
const standIn = 'hermes';

/** What the checksum of the native-runtime steps covers. */
export const contractText = JSON.stringify({ runtimes: nativeRuntimes });

export function validateRecord<Value>(table: string, value: Value, scope: Scope): Value {
  validateWorkspace(table, inBaselineTerms(table, value), scope);
  return value;
}

function inBaselineTerms(table: string, value: any): unknown {
  if (table === 'agents' || table === 'conversations') {
    return nativeRuntimes.includes(value?.runtime) ? { ...value, runtime: standIn } : value;
  }
  const event = eventOf(table, value);
  // What isn't even a list of targets is for the baseline to refuse.
  if (!Array.isArray(event?.targets) || !event.targets.every(Boolean) || !event.targets.some(isNative)) return value;
  const substituted = {
    ...event,
    targets: event.targets.map((target: any) => (isNative(target) ? renamed(target) : target)),
  };
  if (table === 'events') return substituted;
  if (value.content_digest !== eventDigest(event)) throw new Failure('domain_invalid_record:observation_digest');
  return { ...value, event: substituted, content_digest: eventDigest(substituted) };
}

const isNative = (target: any): boolean => nativeRuntimes.includes(target?.relationship?.work_context?.runtime);

function renamed(target: any): unknown {
  const { relationship } = target;
  return {
    ...target,
    relationship: { ...relationship, work_context: { ...relationship.work_context, runtime: standIn } },
  };
}
