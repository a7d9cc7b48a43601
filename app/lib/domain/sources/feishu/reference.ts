/*
 * Checks an incoming comment event and reduces it to a reference made of ids, kind and times,
 * without the comment's text. feishuReference sorts events in two steps: what isn't addressed to
 * the bot gives undefined, and what is addressed but malformed throws. unboundCommentSignal turns
 * such a reference into an inbox record, whose id unboundCommentID hashes from the comment's
 * place, so that the same comment reaches the inbox under the same id.
 */
import { Failure } from '../../../contracts/failure.js';
import type { SignalRecord } from '../../../contracts/reception/signals.js';
import { artifactIdentity } from '../../artifacts/artifact-identity.js';
import { sha256 } from '../../facts.js';
import { commentEvent } from './app-access.js';
import { isToken, normalizeFeishuKind } from './documents.js';
import { larkProvider, type DocumentProvider } from './provider.js';

/** A comment that somebody handed to the app. Its text stays on the platform. */
export interface CommentReference {
  version: 2;
  app_id: string;
  tenant_key: string;
  event_id: string;
  file_type: string;
  file_token: string;
  comment_id: string;
  reply_id: string;
  action: 'add_comment' | 'add_reply';
  /** Unix seconds, by this computer's clock. */
  received_at: number;
  /** As the platform gave it. */
  occurred_at?: number;
  from_open_id?: string;
  /** The app's bot. */
  to_open_id: string;
}

export const isOpenId = (value: unknown): value is string =>
  typeof value === 'string' && /^ou_[\w-]{1,125}$/.test(value);
const isCommentId = (value: unknown): value is string => typeof value === 'string' && /^\d{1,32}$/.test(value);
const isAction = (value: unknown): value is CommentReference['action'] =>
  value === 'add_comment' || value === 'add_reply';

interface Receiver {
  appId: string;
  botId: string;
  provider: DocumentProvider;
}

/**
 * Nothing for what isn't meant for the app: only a comment that mentions its bot is. Fails for one that is, but can't be
 * referred to.
 */
export function feishuReference(
  event: Readonly<Record<string, any>>,
  { appId, botId, provider }: Receiver,
  receivedAt: number,
): CommentReference | undefined {
  const notice = (event.notice_meta ?? {}) as Readonly<Record<string, any>>;
  // The first of these that is neither null nor undefined decides: a false in notice_meta isn't
  // overruled by a true on the event. The comparison with true below also leaves out a string such
  // as "true".
  const mentioned = notice.is_mentioned ?? event.is_mentioned ?? event.is_mention;
  const { notice_type: action } = notice;
  const to: unknown = notice.to_user_id?.open_id;
  const meant = event.app_id === appId && event.event_type === commentEvent && mentioned === true;
  // This must stay ahead of the checks that throw. An event for another app or bot is passed over
  // quietly, even if its ids are malformed.
  if (!meant || to !== botId || !isOpenId(to) || !isAction(action)) return undefined;

  const file_type = normalizeFeishuKind(notice.file_type);
  if (typeof file_type !== 'string' || !larkProvider(provider).kinds.includes(file_type)) {
    throw new Failure('unsupported_document_type');
  }
  const { tenant_key, event_id, comment_id, reply_id } = event;
  const { file_token } = notice;
  const named = isToken(tenant_key) && isToken(event_id) && isToken(file_token);
  // Comment and reply ids must be strings of 1 to 32 digits. One that arrives as a number fails,
  // as would an absent one.
  if (!named || !isCommentId(comment_id) || !isCommentId(reply_id)) throw new Failure('invalid_feishu_reference');

  // A missing time becomes NaN and an empty one 0. Both fail the range test below, and spreading
  // its false adds no field, so occurred_at is absent rather than wrong.
  const occurred_at = Number(event.create_time);
  const from: unknown = notice.from_user_id?.open_id;
  return {
    version: 2,
    app_id: appId,
    tenant_key,
    event_id,
    file_type,
    file_token,
    comment_id,
    reply_id,
    action,
    received_at: receivedAt,
    ...(Number.isSafeInteger(occurred_at) && occurred_at > 0 && { occurred_at }),
    ...(isOpenId(from) && { from_open_id: from }),
    to_open_id: to,
  };
}

type Place = Pick<CommentReference, 'tenant_key' | 'file_type' | 'file_token' | 'comment_id' | 'reply_id'>;

/** The service gives the same id to the same comment. */
export function unboundCommentID(provider: DocumentProvider, reference: Place): string {
  const { tenant_key, file_type, file_token, comment_id, reply_id } = reference;
  const document = `${provider}:${file_type}:${file_token}`;
  // JSON keeps the parts apart, where plain joining would make "a" with "bc" equal to "ab" with
  // "c".
  return sha256(JSON.stringify([provider, tenant_key, document, comment_id, reply_id])).slice(0, 32);
}

/** For the inbox, as long as no conversation looks after the document. */
export function unboundCommentSignal(
  provider: DocumentProvider,
  reference: CommentReference,
  url: string,
): SignalRecord {
  // The tenant, the sender and the event id don't become fields of the record; the tenant still
  // counts through the hashed id.
  const { file_type, file_token, comment_id, reply_id, received_at } = reference;
  const { native_id, kind, externalId, instance } = artifactIdentity(provider, file_type, file_token);
  return {
    id: unboundCommentID(provider, reference),
    provider,
    intake: 'inbox',
    topic: 'comment',
    event: `${provider}_comment_reference`,
    object_id: native_id,
    object_kind: kind,
    external_id: externalId,
    instance,
    url,
    received_at,
    location: { comment_id, reply_id },
  };
}
