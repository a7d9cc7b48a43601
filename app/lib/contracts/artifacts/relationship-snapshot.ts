import type {
  Artifact,
  ConversationFields,
  Coverage,
  RelationshipFields,
  TimelineFields,
} from '../../data-contracts/index.js';

/** A conversation before the agents store adds its `agent_id`. */
export type ConversationIdentity = Omit<ConversationFields, 'agent_id'>;

/**
 * What a projection found. It may cover only a part of the history:
 * saving it never removes what it doesn't mention, except the entries that it calls obsolete.
 */
export interface RelationshipSnapshot {
  schema_version: 1;
  observed_at: number;
  conversations: ConversationIdentity[];
  artifacts: Artifact[];
  relationships: RelationshipFields[];
  entries: TimelineFields[];
  /** Deliveries that a later observation made redundant. */
  obsoleteEntries: { id: string; relationship_id: string; observation_id: string | null }[];
  /** Totals of the whole history, as are `warnings` and `coverage`. */
  unmatched_events: number;
  warnings: string[];
  coverage: Coverage;
  /** The events revision that was projected. */
  projection_revision?: number;
}
