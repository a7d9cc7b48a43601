import type { EventLink, RelationshipDetail, RelationshipList, RelationshipQueryInput } from './relationship-views.js';

interface Confirmed {
  /** Of the login that the user saw while deciding. */
  authorization_revision?: number;
}

/** What the window asks about relationships. */
export type RelationshipRequest =
  | ({ action: 'list' } & RelationshipQueryInput)
  | ({ action: 'detail'; conversation_id: string } & RelationshipQueryInput)
  | { action: 'event-link'; event_id: string; entry_id?: string }
  | ({ action: 'delete'; id?: string; conversation_id?: string; confirm: boolean } & Confirmed)
  | ({ action: 'export-timeline'; conversation_id: string } & Confirmed);

interface Capture {
  /** Why the last capture is incomplete; '' when it isn't. */
  capture_error: string;
}

type Deleted = { deleted: true; id: string } | { deleted: true; conversation_id: string; count: number };

export interface RelationshipAnswers {
  list: RelationshipList & Capture;
  detail: RelationshipDetail & Capture;
  'event-link': { link: EventLink | null };
  delete: Deleted;
  'export-timeline': { ok: true } | { canceled: true };
}

export type RelationshipAnswer = RelationshipAnswers[keyof RelationshipAnswers];
