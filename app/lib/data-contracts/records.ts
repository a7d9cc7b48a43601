/*
 * Gives the compiler the shapes of the records that the contracts check at run time; nothing here
 * runs. `Drafts` ties each table name to its own fields, and `Stored` joins the envelope to them,
 * except for metadata. Several rules are tighter than these types can say, such as matching ids,
 * digests and the members a kind of target needs, and the check functions of the contracts hold
 * them. A member added to the envelope, an event or an event item also needs a declaration in the
 * baseline contract, whose `satisfies` clauses stop compiling otherwise.
 */
import type { Artifact, Provider } from '../domain/artifacts/artifact-identity.js';
import type { targetStatuses } from './v2.js';

/** Whose records a store holds: every record names both. */
export interface Scope {
  namespace_id: string;
  device: string;
}

export interface Envelope {
  model_version: 2;
  namespace_id: string;
  origin_device_id: string;
  identity_version: 1;
  /**
   * Starts at 1, which is also what `envelopeRecord` fills in when no revision is passed; 0 is
   * refused.
   */
  record_revision: number;
  time_unit: 'unix_ms';
}

export type { Artifact, Provider };
/**
 * The baseline contract lists only the first four. The last two pass because the native-runtime
 * layer checks such records under the name "hermes".
 */
export type Runtime = 'openclaw' | 'claude-code' | 'codex' | 'hermes' | 'deepseek-harness' | 'opencode';

/** Unix milliseconds, null when unknown. */
export type Time = number | null;
/**
 * Derived from the array that the contract checks against, so the type and the check can't drift
 * apart.
 */
export type TargetStatus = (typeof targetStatuses)[number];
export type ContentStatus = 'not_collected' | 'reference_only' | 'captured_external_feedback';
export type CaptureOrigin = 'source_commit' | 'legacy_snapshot' | 'recovery_snapshot' | 'derived_observation';

export interface Source {
  module: string;
  id: string;
}

/** Where a conversation lives inside its agent's runtime. */
export interface WorkContext {
  runtime: Runtime;
  host?: string;
  instanceId?: string;
  profile?: string;
  conversationRef?: string;
  sessionRef?: string;
}

export interface EventItem {
  title?: string;
  kind?: string;
  action?: string;
  actor?: string;
  text?: string;
  source_url?: string;
  path?: string;
  /**
   * The one member that isn't text: the upgrade from model 1 turns the others into strings and
   * leaves this one a number.
   */
  line?: number;
  side?: string;
  version?: string;
  comment_id?: string;
  review_id?: string;
  reply_id?: string;
  page_id?: string;
  discussion_id?: string;
}

/** One destination that an event was delivered to. */
export interface DeliveryTarget {
  id: string;
  /**
   * Worked out by `normalizeTarget` from `target_type` and `notification_event`.
   */
  target_kind: 'agent' | 'notification';
  target_type: string;
  status: TargetStatus;
  /** What the source said when `status` is "unknown". */
  source_status?: string;
  /**
   * Optional here, yet an agent target is refused without it and without `relationship`, and
   * `target_session_id` must equal its `session_id`.
   */
  target?: { session_id: string; agent_id: string };
  target_session_id?: string;
  relationship?: { binding_id: string; work_context?: WorkContext };
  batch_id?: string;
  created_at?: Time;
  received_at?: Time;
  updated_at: Time;
  execution_started_at?: Time;
  /**
   * Left out of the event digest, so seeing the same delivery again later doesn't change the
   * digest.
   */
  observed_at?: Time;
  last_error: string;
  wait_reason?: string;
  skip_reason?: string;
  failure_cause?: string;
  exit_code?: number;
  duration_ms?: number;
  permission_tools?: string[];
  /**
   * On a notification target, a non-empty value calls for `notification_destination` and rules out
   * `relationship`.
   */
  notification_event?: string;
  notification_destination?: string;
  destination_name?: string;
}

export interface EventBody {
  id: string;
  provider: Provider;
  /**
   * `externalId` repeats `id`, and both must match the identity computed from the other members.
   */
  object?: Artifact & { externalId: string };
  source_event_id: string;
  identity_kind: 'source_event' | 'dispatch';
  aliases: string[];
  title: string;
  text: string;
  actor: string;
  event_items: EventItem[];
  event_kind: string;
  action: string;
  source_url: string;
  repo: string;
  pr_number?: string;
  created_at: Time;
  received_at: Time;
  updated_at: Time;
  /**
   * Like `capture_origin`, it takes no part in the digest.
   */
  observed_at: Time;
  targets: DeliveryTarget[];
  batch_id?: string;
  source: Source;
  content_status: ContentStatus;
  capture_origin: CaptureOrigin;
  handling?: string;
  notification_error?: 'invalid_notification_journal';
}

export interface ObservationFields {
  id: string;
  event_id: string;
  recorded_at: Time;
  source_commit_id: string;
  /**
   * 1 or more when known; null for observations upgraded from model 1.
   */
  sequence: number | null;
  occurrence_kind: CaptureOrigin;
  /**
   * Must equal `eventDigest(event)`, so a change to the event that the digest covers needs a new
   * value here.
   */
  content_digest: string;
  event: EventBody;
}

export interface AgentFields {
  id: string;
  runtime: Runtime;
  instanceId: string;
  agent_ref: string;
  identity_kind: 'instance_observation' | 'agent_identity';
  observed_at: Time;
  profile?: string;
  enabled?: boolean;
  installed?: boolean;
  ready?: boolean;
  sessions?: number;
  issue?: string;
  version?: string;
}

export interface ConversationFields {
  id: string;
  agent_id: string;
  agent: string;
  runtime: Runtime;
  reference: string;
  host: string | null;
  instance: string;
  profile: string;
  context_status: 'not_collected';
}

export interface RelationshipFields {
  id: string;
  conversation_id: string;
  artifact_id: string;
  status: 'verified' | 'pending' | 'needs_attention' | 'unknown';
  source_status?: string;
  error: string;
  created_at: Time;
  updated_at: Time;
  revision_status: 'not_collected';
}

type TimelineKind =
  'verified' | 'feedback' | 'delivery' | 'reply' | 'reply_complete' | 'disable_requested' | 'disabled';

export interface TimelineFields {
  id: string;
  conversation_id: string;
  relationship_id: string;
  artifact_id: string;
  kind: 'association' | TimelineKind;
  node_type: 'artifact_reference' | TimelineKind;
  title: string;
  actor?: string;
  source_url?: string;
  occurred_at: Time;
  received_at?: Time;
  observed_at: Time;
  source: Source;
  caused_by: string[];
  event_id?: string;
  batch_id?: string | null;
  text?: string;
  event_items?: EventItem[];
  /**
   * Optional in general, but entries of kind "delivery" or "reply" are refused without one of
   * their allowed values.
   */
  status?: string;
  error?: string;
  native_id?: string;
  parent_id?: string;
  version_ref: null;
  content_status: ContentStatus;
  observation_id: string | null;
  source_sequence?: number | null;
  projection_version: 2;
  legacy_projection?: boolean;
}

export interface Coverage {
  conversation_context?: string;
  artifact_revisions?: string;
  content_changes?: string;
  state_history?: string;
}

/** The state of one device in one domain file. `revision` moves with every change of its records. */
export interface Metadata {
  id: 'state';
  schema_version: 2;
  /**
   * Unlike `record_revision`, it may be 0.
   */
  revision: number;
  observed_at?: Time;
  enabled_at?: Time;
  initialized?: boolean;
  imported?: number;
  skipped?: number;
  pending?: number;
  observation_sequence?: number;
  projection_revision?: number;
  unmatched_events?: number;
  skip_reasons?: Record<string, number>;
  coverage?: Coverage;
  warnings?: string[];
}

/** What each table takes, without the envelope. */
export interface Drafts {
  agents: AgentFields;
  conversations: ConversationFields;
  events: EventBody;
  event_observations: ObservationFields;
  artifacts: Artifact;
  relationships: RelationshipFields;
  timeline_entries: TimelineFields;
  metadata: Metadata;
}

export type Table = keyof Drafts;

/** What each table holds. */
export type Stored<Name extends Table> = Name extends 'metadata' ? Metadata : Envelope & Drafts[Name];
