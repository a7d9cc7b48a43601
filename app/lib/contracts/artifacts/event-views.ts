import type { Artifact, DeliveryTarget, EventBody, EventItem, WorkContext } from '../../data-contracts/index.js';
import type { GeneratedCopy } from './relationship-views.js';

/* What the window reads of events. Unlike everywhere else, times are Unix seconds here. */

export type ShownItem = EventItem & GeneratedCopy;

export interface ShownTarget extends Omit<DeliveryTarget, 'relationship' | 'observed_at'> {
  /** Of a conversation that is not OpenClaw's. */
  runtime?: WorkContext['runtime'];
}

interface ShownEvent extends GeneratedCopy {
  id: string;
  title: string;
  text?: string;
  event_items?: ShownItem[];
}

/** An event of the stored history. */
export interface StoredEvent
  extends ShownEvent, Omit<EventBody, keyof ShownEvent | 'observed_at' | 'targets' | 'object'> {
  time_unit: 'unix_s';
  object?: Artifact & { externalId: string };
  targets: ShownTarget[];
  /** It was asked for as the saved signal that it was. */
  saved_signal?: false;
  /** With the detail only: everything that was delivered together with it. */
  batch_items?: ShownItem[];
}

/** A saved signal that no stored event stands for. */
export interface SavedSignal extends ShownEvent {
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
  matched_scopes?: unknown;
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
