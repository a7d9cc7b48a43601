import type { Artifact, DeliveryTarget, EventBody, EventItem, WorkContext } from '../../data-contracts/index.js';
import type { ReviewFeedback } from '../sources/reviews.js';
import type { GeneratedCopy } from './relationship-views.js';

/* What the window reads of events. Unlike everywhere else, times are Unix seconds here. */

export type ShownItem = EventItem & GeneratedCopy;

interface ShownTarget extends Omit<DeliveryTarget, 'relationship' | 'observed_at'> {
  /** Of a conversation that is not OpenClaw's. */
  runtime?: WorkContext['runtime'];
}

interface Headline extends GeneratedCopy {
  id: string;
  title: string;
  text?: string;
  event_items?: ShownItem[];
}

/** An event of the stored history. */
export interface StoredEvent extends Headline, Omit<EventBody, keyof Headline | 'observed_at' | 'targets' | 'object'> {
  time_unit: 'unix_s';
  object?: Artifact & { externalId: string };
  targets: ShownTarget[];
  /** It was asked for as the saved signal that it was. */
  saved_signal?: false;
  /** With the detail only: everything that was delivered together with it. */
  batch_items?: ShownItem[];
}

/** A saved signal that no stored event stands for. */
export interface SavedSignal extends Headline {
  saved_signal: true;
  provider: string;
  source_url: string;
  repo: string;
  object: { kind?: string; title?: string };
  /** When it was received. */
  created_at: number;
  updated_at: number;
  /** How its delivery went, if it had one. */
  targets: Pick<DeliveryTarget, 'id' | 'target_type' | 'status' | 'updated_at' | 'last_error'>[];
  pr_number?: string | number;
  event_kind?: string;
  action?: string;
  actor?: string;
  handling?: 'record';
  occurred_at?: number;
  release_tag?: string;
  matched_scopes?: string[];
  instance?: string;
  intake?: string;
  source_event_id?: string;
  attachment_id?: string;
  captureKind?: string;
  share_device?: string;
}

export type EventRow = StoredEvent | SavedSignal;

export interface EventList {
  items: EventRow[];
  /** Of all pages. */
  total: number;
  local: true;
  /** The cursor of the next page. */
  next: string | null;
}

export interface EventDetail {
  event: EventRow;
  targets: EventRow['targets'];
  text?: string;
}

/**
 * Whatever is shown as an event: one of the history, a saved signal, one comment of either, or the feedback of a website
 * review. Which members there are depends on where it comes from.
 */
export interface ShownEvent extends ShownItem, Partial<Omit<ReviewFeedback, 'id'>> {
  id?: string;
  provider?: string;
  object?: { provider?: string; kind?: string; title?: string; url?: string };
  source_event_id?: string;
  identity_kind?: string;
  event_kind?: string;
  event_items?: readonly ShownItem[];
  batch_items?: readonly ShownItem[];
  repo?: string;
  pr_number?: string | number;
  release_tag?: string;
  created_at?: number | null;
  received_at?: number | null;
  updated_at?: number | null;
  occurred_at?: number;
  targets?: readonly ShownResult[];
  binding_status?: string;
  handling?: string;
  notification_error?: string;
  saved_signal?: boolean;
  matched_scopes?: string[];
  instance?: string;
  intake?: string;
  attachment_id?: string;
  share_device?: string;
  /** The id of the review's feedback. */
  feedbackId?: string;
}

/** What became of an event in one place. */
export interface ShownResult extends Partial<Omit<ShownTarget, 'status' | 'target'>> {
  status?: string;
  target?: { agent_id?: string; recipient?: string };
  /** The name was made up from the address. */
  generated_destination_name?: boolean;
}
