import type { EventBody } from '../../data-contracts/index.js';
import type { ArtifactBinding } from './artifact-bindings.js';
import type { RelationshipSnapshot } from './relationship-snapshot.js';

/** An event as it stood in one observation. */
export interface ObservedEvent extends EventBody {
  observation_id: string;
  source_sequence: number | null;
  /** Null where the history doesn't tell. */
  changed_targets: string[] | null;
  legacy_observation: boolean;
}

/** What one delivery batch asked for and which replies it got: files as they were read, or that they can't be. */
export type ReplyEvidence = { manifest: unknown; receipt: unknown; error?: undefined } | { error: true };

export interface ProjectionInput {
  /** Bindings that are neither deleted nor disabled. */
  records: readonly ArtifactBinding[];
  /** In history order. All observations of an event and all events of a batch always come together. */
  events: readonly ObservedEvent[];
  evidence: ReadonlyMap<string, ReplyEvidence>;
  device: string;
  observedAt?: number;
}

/**
 * Derives relationships and their timelines. It is pure, and gets what changed:
 * everything at once gives the same entries as one part after the other.
 */
export type ProjectRelationships = (input: ProjectionInput) => RelationshipSnapshot;
