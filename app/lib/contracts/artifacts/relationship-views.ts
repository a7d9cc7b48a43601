import type {
  Coverage,
  DeliveryTarget,
  EventItem,
  Stored,
  TargetStatus,
  TimelineFields,
} from '../../data-contracts/index.js';

/* What the window reads of conversations, their artifacts and their timelines. Times are Unix milliseconds. */

/** What the event history knows of a delivery in a timeline. */
export interface DeliveryDetails extends Pick<DeliveryTarget, 'failure_cause' | 'wait_reason' | 'skip_reason'> {
  attempts?: number;
  /** The entry stands for a recorded change, not for an older snapshot. */
  recorded_change?: boolean;
  /** What has become of it by now. */
  current_status?: string;
}

/** What decides where an entry stands in its timeline, and with which others. */
export type TimelineEntry = Pick<
  TimelineFields,
  | 'id'
  | 'kind'
  | 'conversation_id'
  | 'relationship_id'
  | 'source'
  | 'caused_by'
  | 'occurred_at'
  | 'received_at'
  | 'observed_at'
  | 'observation_id'
  | 'source_sequence'
  | 'event_id'
  | 'batch_id'
  | 'status'
  | 'error'
  | 'native_id'
> &
  DeliveryDetails & { timeline_node_id?: string };

/** Entries that are shown as one: a fact that was recorded several times, or a state that stayed the same. */
export interface TimelineNode<Entry extends TimelineEntry = TimelineEntry> {
  id: string;
  entries: Entry[];
}

/** With "activity", processing is shown at the feedback that caused it. */
export type TimelineView = 'activity' | 'all';

/** A step of what became of a feedback. */
export interface ProcessingStep extends Pick<
  TimelineEntry,
  'id' | 'kind' | 'status' | 'current_status' | 'error' | 'attempts' | 'batch_id'
> {
  wait_reason?: string;
  skip_reason?: string;
  failure_cause?: string;
  at: number | null;
}

export interface FeedbackHistory {
  processing_history?: ProcessingStep[];
  /** In place of the history, in compact form. */
  verified_replies?: { id: string; at: number | null; native_id?: string }[];
  /** The distinct states that the deliveries and replies have come to. */
  outcomes?: string[];
}

export interface TimelinePage<Entry extends TimelineEntry = TimelineEntry> {
  /** The view that is really shown: an entry that only "all" has is shown in it. */
  timeline_view: TimelineView;
  node_total: number;
  entries: (Entry & FeedbackHistory & { timeline_node_id: string })[];
  /** Offsets of the pages beside this one. */
  previous: number | null;
  next: number | null;
}

/** Texts that are the system's own copy may be translated. */
export interface GeneratedCopy {
  generated_title?: boolean;
  generated_text?: boolean;
}

/** In compact form, feedback and deliveries come without what the event itself tells. */
export type ShownEntry = Omit<Stored<'timeline_entries'>, 'event_items'> &
  DeliveryDetails &
  FeedbackHistory &
  GeneratedCopy & {
    timeline_node_id: string;
    event_items?: (EventItem & GeneratedCopy)[];
    /** The event has more of the text. */
    text_continues?: boolean;
  };

interface Answer {
  schema_version: 1;
  /** The revision of the relationships: pages of one list or timeline share it. */
  observed_at: number;
  /** When they last changed. */
  recorded_at: number | null;
  coverage: Coverage;
  warnings: string[];
  /** How the first import of the journals went. */
  import_report: {
    enabled_at: number | null;
    imported: number;
    skipped: number;
    skip_reasons: Record<string, number>;
  };
}

/** A website review round. Listed with its conversation, it doesn't name it again. */
export interface ListedReview {
  id?: string;
  conversation?: { id: string };
  [field: string]: unknown;
}

export interface ConversationItem extends Pick<Stored<'conversations'>, 'id' | 'runtime' | 'agent' | 'reference'> {
  reviews: ListedReview[];
  updated_at: number | null;
  relationship_count: number;
}

/** Not in compact form. */
export interface FullConversationItem extends ConversationItem, Omit<Stored<'conversations'>, keyof ConversationItem> {
  artifacts: Stored<'artifacts'>[];
  providers: string[];
  activity_time_kind: TimestampKind;
  activity_status: string;
  summary: string;
  summary_kind?: TimelineFields['kind'];
  generated_summary?: boolean;
}

export interface RelationshipList extends Answer {
  items: (ConversationItem | FullConversationItem)[];
  total: number;
  /** Of the device, whatever the filters. */
  relationship_total: number;
  agents: Stored<'agents'>[];
  next: number | null;
}

export interface RelationshipDetail extends Answer, Omit<TimelinePage, 'entries'> {
  conversation: Stored<'conversations'>;
  relationships: Stored<'relationships'>[];
  /** How often the user can end one. An artifact that was bound anew has two, which end together. */
  relationship_count: number;
  artifacts: Stored<'artifacts'>[];
  entries: ShownEntry[];
  /** All entries of the timeline. */
  total: number;
}

export interface EventLink {
  conversation_id: string;
  entry_id: string;
}

/** What is known of a time: when it happened, else when it was received, else when it was first seen here. */
export type TimestampKind = 'occurred' | 'received' | 'observed' | 'unknown';

export interface RelationshipQueryInput {
  conversation_id?: string;
  q?: string;
  runtime?: string;
  agent_id?: string;
  provider?: string;
  /** Dates; that of `to` is included. */
  from?: string;
  to?: string;
  offset?: number;
  limit?: number;
  /** `observed_at` of the page before. */
  snapshot_at?: number | null;
  compact?: boolean;
  entry_id?: string;
  timeline_view?: TimelineView;
}

/** A conversation's timeline as people export it. */
export interface TimelineExport {
  format: 'tavirn.conversation-timeline';
  version: 1;
  exported_at: string;
  time_unit: 'unix_ms';
  revision: number;
  coverage?: Coverage;
  capture_error: string;
  conversation: Stored<'conversations'>;
  artifacts: (Stored<'artifacts'> | null)[];
  relationships: Stored<'relationships'>[];
  nodes: { id: string; entry_ids: string[] }[];
  entries: Stored<'timeline_entries'>[];
  observations: TimelineObservation[];
}

/** One recorded step of the deliveries to a conversation. */
export interface TimelineObservation {
  id: string;
  event_id: string;
  source_event_id?: string;
  provider?: string;
  source_commit_id: string;
  occurrence_kind: string;
  recorded_at: number | null;
  sequence: number | null;
  targets: ({ id: string; status: TargetStatus; changed?: boolean; attempts?: number; binding_id?: string } & Partial<
    Omit<DeliveryTarget, 'id' | 'status'>
  >)[];
}
