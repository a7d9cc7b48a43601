import { answersOneDiscussion } from '../../app/lib/domain/artifacts/reply-rules.js';
import { eventPresentation } from '../../app/lib/domain/events/event-presentation.js';
import { str } from '../../app/lib/domain/facts.js';
import { parseJSON } from '../../app/lib/domain/json.js';

/** A task as the service dispatched it or as the inbox saved it. It comes from outside and is never changed. */
export interface Payload {
  binding_id?: string;
  binding_version?: number;
  object?: { externalId?: string; provider?: string; kind?: string };
  message?: string;
  [more: string]: unknown;
}

/** One remark that an agent is to answer. */
export interface Feedback {
  /** The same for every version of the remark, and as the receipt of a reply names it. */
  key: string;
  author: string;
  /** Empty where the platform only tells which comment it is. */
  text: string;
  comment_id: string;
  path?: string;
  line?: number;
  url: string;
  /** The agent was told an earlier version. */
  edited?: true;
  discussion_id?: string;
  page_id?: string;
  property_id?: string;
}

type Fields = Record<string, any>;

/** What an agent handles of a task. Without any, the task is only recorded. */
export const feedbackOf = (payload: Payload): Feedback[] =>
  remarksIn(payload)
    .filter((event) => !['deleted', 'dismissed'].includes(actionOf(event)))
    .map(remark);

/** The keys of what a task says was deleted. */
export const deletedBy = (payload: Payload): string[] =>
  remarksIn(payload)
    .filter((event) => actionOf(event) === 'deleted')
    .map((event) => remark(event).key);

function remarksIn({ message }: Payload): Fields[] {
  const content: Fields = parseJSON(str(message)) ?? {};
  const events: unknown[] = Array.isArray(content.events) ? content.events : [content];
  return events.map((event) => (event ?? {}) as Fields).filter(isRemark);
}

/** Reviews and comments; not what merely happened, such as a merge. */
function isRemark(event: Fields): boolean {
  switch (event.type) {
    case 'github_pr_event':
    case 'github_issue_event':
      if (event.event_type === 'pull_request_review') return str(event.body).trim() !== '';
      return event.event_type === 'issue_comment' || event.event_type === 'pull_request_review_comment';
    case 'collaboration_push':
      return reference(event).kind === 'comment';
    case 'google_docs_comment':
      return true;
    default:
      return str(event.type).endsWith('_comment_reference');
  }
}

const reference = (event: Fields): Fields => (event.reference ?? event) as Fields;
const actionOf = (event: Fields): string => str(reference(event).action ?? event.action);

function remark(event: Fields): Feedback {
  const [copy] = eventPresentation({ message: JSON.stringify(event) }).event_items ?? [];
  const { actor = '', text = '', comment_id, review_id = '', reply_id, path, line, source_url = '' } = copy ?? {};
  const id = event.event_type === 'pull_request_review' ? review_id : (comment_id ?? '');
  const { page_id, property_id } = reference(event);
  return {
    key: replyKey(kindOf(event), reply_id || id),
    author: actor,
    text: copy?.generated_text ? '' : text,
    comment_id: id,
    ...(path && { path, line }),
    url: source_url,
    discussion_id: copy?.discussion_id,
    page_id: str(page_id) || undefined,
    property_id: str(property_id) || undefined,
  };
}

/** The kind under which an agent's own comment of this form stands in its receipt. */
function kindOf({ type, event_type }: Fields): string {
  if (event_type) return str(event_type);
  return type === 'gitee_comment_reference' ? 'issue_comment' : 'document_reply';
}

export const replyKey = (kind: string, id: string) => `${kind}:${id}`;

/** What keeps a batch to one discussion, where its replies can only go to one. */
export function discussionOf({ object }: Payload, [first]: Feedback[]): string {
  return answersOneDiscussion(str(object?.provider)) ? (first?.discussion_id ?? '') : '';
}
