/*
 * Decides by shape whether a page of signals is accepted, and returns the same array, now typed,
 * or throws. GitHub items have a check of their own; for the others the provider selects a family
 * with its own rule and failure code, and what has no family is judged as a comment on an
 * artifact. That last path first checks the common fields, then the artifact's identity, and then
 * the address and payload that the platform demands. The order matters, because later steps rely
 * on types that earlier ones have proved.
 */
import { Failure } from '../../contracts/failure.js';
import { notificationPlatforms, type SignalRecord } from '../../contracts/reception/signals.js';
import { verifyArtifactIdentity } from '../artifacts/artifact-identity.js';
import { isHex } from '../ids.js';
import { isRecord } from '../json.js';
import { workspaceFeedbackProviders } from '../sources/connections.js';

/** What may enter the signal inbox. One bad item refuses its whole page, which the service then offers again. */

type Item = Readonly<Record<string, any>>;

const signalProviders: readonly string[] = [
  'github',
  'gitlab',
  'gitee',
  'notion',
  'feishu',
  'lark',
  'google',
  ...workspaceFeedbackProviders,
  'websub',
  'browser',
  'gmail',
  'share',
  ...notificationPlatforms,
];

export const isSignalID = (value: unknown): value is string => isHex(value, 32);
export const isAttachmentID = (value: unknown): value is string => isHex(value, 48);
/**
 * Both checks accept a page of exactly this length, and also an empty one.
 */
const pageLength = 20;

export function checkGithubSignals(items: unknown): SignalRecord[] {
  const valid = Array.isArray(items) && items.length <= pageLength && items.every(isGithubSignal);
  if (!valid) throw new Failure('invalid_github_signal_response');
  return items as SignalRecord[];
}

/** Everything else that the service or this computer offers as signals. */
export function checkCollaborationSignals(items: unknown): SignalRecord[] {
  const refused = 'invalid_collaboration_signal_response';
  if (!Array.isArray(items) || items.length > pageLength) throw new Failure(refused);
  for (const item of items as (Item | null | undefined)[]) {
    // The own-property test keeps inherited names such as "constructor" from being taken for a
    // family. A null item gives the text "undefined", finds no family and is refused below with
    // the general code.
    const own = Object.hasOwn(families, String(item?.provider)) ? families[item!.provider as string] : undefined;
    const { code, accepts } = own ?? { code: refused, accepts: isComment };
    if (!item || !accepts(item)) throw new Failure(code);
  }
  return items as SignalRecord[];
}

const families: Record<string, { code: string; accepts(item: Item): boolean }> = {
  browser: { code: 'invalid_browser_mark', accepts: isBrowserMark },
  share: { code: 'invalid_system_share', accepts: isShare },
  gmail: { code: 'invalid_gmail_signal_response', accepts: isMail },
  websub: { code: 'invalid_collaboration_signal_response', accepts: isWebsiteUpdate },
};

const isText = (value: unknown, longest = Infinity): value is string =>
  typeof value === 'string' && value.length <= longest;
const matches = (value: unknown, form: RegExp) => typeof value === 'string' && form.test(value);
/**
 * Safe integers from 1 upwards; zero, fractions and numeric strings fail.
 */
const isPositive = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 1;
const hasIdentity = ({ id, received_at }: Item) => isSignalID(id) && isPositive(received_at);

/** The parsed address, unless it is too long or carries a login. */
function address(value: unknown): URL | undefined {
  // canParse comes first because the URL constructor throws on malformed text, and a bad address
  // should be an ordinary refusal.
  if (!isText(value, 2048) || !URL.canParse(value)) return undefined;
  const url = new URL(value);
  return url.username || url.password ? undefined : url;
}

/**
 * The protocol includes its colon. Without a usable address the empty text is tested, which the
 * pattern refuses, as it does "javascript:".
 */
const isWebAddress = (value: unknown) => /^https?:$/.test(address(value)?.protocol ?? '');

function isGithubSignal(item: Item | null): boolean {
  if (item?.provider !== 'github' || !isSignalID(item.id)) return false;
  if (!Number.isSafeInteger(item.received_at) || !isText(item.repository) || !isText(item.object_id)) return false;
  // Comments and pull requests need no more than these basic fields. Here received_at may even be
  // negative, unlike in the stricter rules for issues and releases.
  if (item.topic === 'comment' || item.topic === 'pull_request') return true;
  return (item.topic === 'issue' || item.topic === 'release') && isGithubUpdate(item);
}

function isGithubUpdate(item: Item): boolean {
  const { topic, event, action, url, number, tag } = item;
  const described =
    item.object_kind === topic &&
    isPositive(item.received_at) &&
    isPositive(item.occurred_at) &&
    isText(item.title, 300) &&
    matches(item.object_id, /^[1-9][0-9]{0,31}$/) &&
    matches(item.repository, /^[\w.-]+\/[\w.-]+$/);
  if (!described) return false;
  // The address is rebuilt from fields already checked and compared as a whole, so an issue under
  // a pull request's path, or with a query, fails.
  const repository = `https://github.com/${item.repository}`;
  if (topic === 'issue') {
    return event === 'issues' && action === 'opened' && isPositive(number) && url === `${repository}/issues/${number}`;
  }
  const released = event === 'release' && action === 'published' && typeof item.prerelease === 'boolean';
  // Half a surrogate pair has no encoding.
  const encodable = isText(tag, 1024) && tag !== '' && !/\p{Surrogate}/u.test(tag);
  // encodable has to stand before encodeURIComponent, which throws on a lone surrogate. A tag "v
  // 1" must appear as "v%201" in the address.
  return released && encodable && url === `${repository}/releases/tag/${encodeURIComponent(tag)}`;
}

function isBrowserMark(item: Item): boolean {
  const { url, capture, attachment_id } = item;
  // The order protects capture.kind: url is known to be a string by then, so a missing capture
  // fails the comparison and its kind is never read. attachment_id must be null or an id;
  // undefined is refused, so a mark has to say that it has no picture.
  return (
    hasIdentity(item) &&
    isWebAddress(url) &&
    item.event === 'content.submitted' &&
    item.topic === 'content' &&
    item.intake === 'mark' &&
    matches(item.source_event_id, /^[\w-]{1,128}$/) &&
    isText(item.title, 500) &&
    isText(item.text, 12_002) &&
    capture?.url === url &&
    ['page', 'text', 'element', 'region'].includes(capture.kind as string) &&
    (attachment_id === null || isAttachmentID(attachment_id))
  );
}

function isShare(item: Item): boolean {
  const { url, text } = item;
  // A share needs content: with an empty url the text must not be empty, and with a web address
  // the text may be.
  return (
    hasIdentity(item) &&
    item.event === 'share.content_submitted' &&
    item.intake === 'mark' &&
    item.topic === 'content' &&
    (item.share_device === 'mac' || item.share_device === 'iphone') &&
    item.attachment_id === null &&
    isText(item.title, 500) &&
    isText(text, 6000) &&
    (url === '' ? text !== '' : isWebAddress(url))
  );
}

/**
 * These are all the keys that a mail may have. One more, such as its text, refuses the item, so a
 * new field has to be added here as well.
 */
const mailFields = new Set(
  ['id', 'url', 'provider', 'intake', 'topic', 'event', 'received_at', 'occurred_at', 'title', 'sender'], //
);

function isMail(item: Item): boolean {
  return (
    hasIdentity(item) &&
    isMailAddress(address(item.url)) &&
    item.intake === 'inbox' &&
    item.topic === 'message' &&
    item.event === 'gmail.message_received' &&
    isPositive(item.occurred_at) &&
    isText(item.title, 500) &&
    isText(item.sender, 500) &&
    Object.keys(item).every((name) => mailFields.has(name))
  );
}

function isMailAddress(url: URL | undefined): boolean {
  if (url?.origin !== 'https://mail.google.com' || url.pathname !== '/mail/') return false;
  // Spreading gives decoded name and value pairs, repeated names included. There must be exactly
  // one, authuser. A plus sign is decoded as a blank, so within the address it has to be written
  // as %2B.
  const [user, ...more] = [...url.searchParams];
  const known = user?.[0] === 'authuser' && /^[^\s@/?#]+@[^\s@/?#]+$/.test(user[1]) && more.length === 0;
  return known && /^#inbox\/[0-9a-f]{1,64}$/.test(url.hash);
}

function isWebsiteUpdate(item: Item): boolean {
  const url = address(item.url);
  // URL drops the default port, so an address with ":443" passes and one with ":8443" doesn't.
  return (
    hasIdentity(item) &&
    url?.protocol === 'https:' &&
    !url.port &&
    item.event === 'website.article_published' &&
    item.topic === 'update' &&
    item.intake === 'inbox' &&
    isText(item.title, 240) &&
    item.title.trim() !== ''
  );
}

/**
 * GitHub signals go through checkGithubSignals, and those of the notification platforms are
 * refused here although signalProviders lists them.
 */
const elsewhere = new Set<string>(['github', ...notificationPlatforms]);
const topics = ['comment', 'merge_request', 'pull_request', 'status'];

/** A comment on an artifact, or a change of its status. */
function isComment(item: Item): boolean {
  const { provider, url, location, topic } = item;
  const described =
    signalProviders.includes(provider as string) &&
    !elsewhere.has(provider as string) &&
    hasIdentity(item) &&
    topics.includes(topic as string) &&
    (item.intake === 'inbox' || item.intake === 'flow') &&
    isText(item.event) &&
    isText(item.instance) &&
    isRecord(location) &&
    Object.values(location).every((value) => isText(value, 1024));
  if (!described) return false;
  // A mismatch between the ids throws artifact_identity_invalid from here instead of returning
  // false, so it doesn't get the general code. The verified instance then becomes the host of the
  // expected address.
  const { instance } = verifyArtifactIdentity({
    identity_version: 1,
    provider,
    instance: item.instance,
    kind: item.object_kind,
    native_id: item.object_id,
    externalId: item.external_id,
  });
  // Only a whiteboard may come without an address; all else needs https.
  const placed = url === '' ? item.object_kind === 'whiteboard' : address(url)?.protocol === 'https:';
  if (!placed) return false;
  if (provider === 'google') return isGoogleComment(item, `https://${instance}`);
  const workspace = (workspaceFeedbackProviders as readonly string[]).includes(provider as string);
  // Platforms with neither Google's rule nor workspace feedback have no further check, but they
  // can't report a status.
  return workspace ? isWorkspaceFeedback(item, `https://${instance}`) : topic !== 'status';
}

const editors: Record<string, string> = {
  document: 'document',
  spreadsheet: 'spreadsheets',
  presentation: 'presentation',
};

/**
 * The document is named in the address and in the location, and both must agree with object_id.
 * The kind is looked up as an own key before it selects the path: a spreadsheet lies under
 * "spreadsheets".
 */
function isGoogleComment({ object_id, object_kind, location, ...item }: Item, origin: string): boolean {
  return (
    Object.hasOwn(editors, object_kind as string) &&
    item.url === `${origin}/${editors[object_kind as string]}/d/${object_id}/edit` &&
    item.event === 'google_docs_comment' &&
    item.intake === 'inbox' &&
    item.topic === 'comment' &&
    (item.action === 'created' || item.action === 'edited') &&
    location.document_id === object_id &&
    matches(location.comment_id, /^[\w.~-]{1,160}$/)
  );
}

function isWorkspaceFeedback(item: Item, origin: string): boolean {
  const { provider, url, object_id, event, topic, intake } = item;
  const feedback: unknown = item.workspace_feedback;
  // The feedback repeats the provider, id and address of its item, and each copy must be equal, so
  // that one artifact's feedback can't arrive under another.
  const known =
    isCanonical(provider as string, url as string, object_id as string, origin) &&
    event === 'collaboration_push' &&
    isRecord(feedback) &&
    feedback.type === event &&
    feedback.version === 2 &&
    feedback.provider === provider &&
    feedback.native_id === object_id &&
    feedback.url === url;
  if (!known) return false;
  if (topic === 'status') {
    const { kind, fields } = feedback;
    // Only these two may report a status, as a flow item with exactly one changed field. Comments
    // go to the inbox instead.
    const tracked = provider === 'linear' || provider === 'clickup';
    return tracked && intake === 'flow' && kind === 'fields' && Array.isArray(fields) && fields.length === 1;
  }
  const comment = feedback.kind === 'comment' && isText(feedback.body) && feedback.id === item.location.comment_id;
  return comment && topic === 'comment' && intake === 'inbox';
}

/** Each workspace platform has one form of address for an artifact. */
function isCanonical(provider: string, text: string, objectId: string, origin: string): boolean {
  if (provider === 'figma') return text === `${origin}/design/${objectId}`;
  if (provider === 'clickup') return text === `${origin}/t/${objectId}`;
  const url = new URL(text);
  // The comparison of origins also covers scheme and port. Query and fragment are refused so that
  // an artifact doesn't get several addresses.
  if (url.origin !== origin || url.search || url.hash) return false;
  if (provider === 'linear') return /^\/[\w-]+\/issue\/[\w-]+(?:\/[\w-]+)?\/?$/.test(url.pathname);
  const form =
    provider === 'bitbucket'
      ? /^\/[\w.-]+\/[\w.-]+\/pull-requests\/([1-9][0-9]*)$/
      : /^\/project\/[0-9a-f-]{36}\/view\/([0-9a-f-]{36})$/;
  // The captured part must equal what follows the last underscore of the id: "…_7" belongs to pull
  // request 7. An id without an underscore is compared whole, since lastIndexOf gives -1 and the
  // slice starts at 0.
  return form.exec(url.pathname)?.[1] === objectId.slice(objectId.lastIndexOf('_') + 1);
}
