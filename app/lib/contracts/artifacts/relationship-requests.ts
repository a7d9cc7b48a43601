import type { EventLink, RelationshipDetail, RelationshipList, RelationshipQueryInput } from './relationship-views.js';

interface Confirmed {
  /** Of the login that the user saw while deciding. */
  authorization_revision: number;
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

export type RelationshipAnswer =
  | (RelationshipList & Capture)
  | (RelationshipDetail & Capture)
  | EmptyRelationshipList
  | { link: EventLink | null }
  | { deleted: true; id: string }
  | { deleted: true; conversation_id: string; count: number }
  | { ok: true }
  | { canceled: true };

/** Of a computer that no service knows yet. */
export type EmptyRelationshipList = Pick<
  RelationshipList,
  'schema_version' | 'items' | 'total' | 'relationship_total' | 'next' | 'agents'
>;
