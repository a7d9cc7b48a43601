/*
 * Widens the baseline contract by more providers without touching its declarations. Records that
 * name one of them are checked here against the wider shapes and then by the baseline's own check
 * functions; the rest go to the baseline unchanged.
 */
import { Failure } from '../contracts/failure.js';
import { canonicalText } from '../domain/facts.js';
import type { Declaration } from './declaration.js';
import type { Scope } from './records.js';
import {
  checkArtifact,
  checkDeclaration,
  checkObservation,
  checkScope,
  checkTargets,
  dataContracts,
  eventOf,
  validateRecord as validateBaseline,
} from './v2.js';

/* Released: never edit it. */

const workspaceProviders = ['google', 'figma', 'linear', 'clickup', 'bitbucket', 'frameio'];

/**
 * Copies both levels, because changing `declared` in place would also change the baseline and its
 * checksum text.
 */
function withMembers(declared: Declaration, members: Record<string, Declaration>): Declaration {
  return { ...declared, properties: { ...declared.properties, ...members } };
}

function withProviders(declared: Declaration): Declaration {
  const { provider, object } = declared.properties!;
  // An event's `object` has a provider too, so it is widened by the same call; an artifact has no
  // `object`, which ends the recursion.
  return withMembers(declared, {
    provider: { enum: [...provider!.enum!, ...workspaceProviders] },
    ...(object && { object: withProviders(object) }),
  });
}

const observations = dataContracts.event_observations;
const workspaceContracts = {
  artifacts: withProviders(dataContracts.artifacts),
  events: withProviders(dataContracts.events),
  event_observations: withMembers(observations, { event: withProviders(observations.properties!.event!) }),
};

/** What the checksum of the workspace steps covers. */
export const contractText = canonicalText(workspaceContracts);

export function validateRecord<Value>(table: string, value: Value, scope: Scope): Value {
  const stored = value as any;
  const event = eventOf(table, stored);
  const artifact = table === 'artifacts' ? stored : event?.object;
  // One new provider in either place is enough to leave the baseline.
  const workspace = [artifact?.provider, event?.provider].some((provider) => workspaceProviders.includes(provider));
  if (!workspace) return validateBaseline(table, value, scope);
  checkDeclaration(table, value, workspaceContracts[table as keyof typeof workspaceContracts]);
  checkScope(stored, scope);
  // Stricter than the baseline: the event must have an object, and from the same provider.
  if (!artifact || (event && event.provider !== artifact.provider)) {
    throw new Failure('domain_invalid_record:artifact_identity');
  }
  checkArtifact(artifact);
  if (event) checkTargets(event);
  if (table === 'event_observations') checkObservation(stored);
  return value;
}
