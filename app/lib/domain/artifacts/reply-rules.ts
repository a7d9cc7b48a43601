/*
 * Holds, for each provider, which kinds of reply it takes, what a reply may answer and how reply
 * ids look. The checks and the sentences for the agent read the same table, and both get their
 * kinds from `kindsFor`, so a changed entry reaches both. Shapes shared by several providers are
 * built from one another by spreading.
 */
import type { ReplyKind, ReplyManifest } from '../../contracts/bridge.js';
import { decimal, form, uuid } from '../ids.js';
import type { Provider } from './artifact-identity.js';

interface Platform {
  kinds: readonly ReplyKind[];
  /** What a reply may answer. Without it, its kinds answer nothing in particular. */
  parent?: RegExp;
  /** Every reply belongs into the discussion that was delivered. */
  oneDiscussion?: boolean;
  reply: RegExp;
}

const number = form(decimal);
const pageId = form(uuid);

const documents: Platform = { kinds: ['document_reply'], parent: number, reply: number };
/**
 * Changes to `documents` carry over to here and on to `pages`, which keeps `oneDiscussion` but
 * replaces both id patterns.
 */
const discussions: Platform = { ...documents, oneDiscussion: true };
const pages: Platform = { ...discussions, parent: pageId, reply: pageId };

const platforms: Readonly<Record<Provider, Platform>> = {
  github: {
    kinds: ['issue_comment', 'pull_request_review_comment', 'pull_request_review'],
    parent: number,
    reply: number,
  },
  gitee: { kinds: ['issue_comment'], reply: number },
  gitlab: { ...discussions, parent: /^[A-Za-z0-9_-]{1,128}$/ },
  notion: pages,
  linear: pages,
  figma: discussions,
  clickup: discussions,
  bitbucket: discussions,
  frameio: discussions,
  feishu: documents,
  lark: documents,
  google: documents,
};

/** Where every reply has to go to the discussion that it answers. */
export const answersOneDiscussion = (provider: string): boolean =>
  platforms[provider as Provider]?.oneDiscussion === true;

/** Google keeps no receipts but for forms. */
export const hasReceipts = ({ provider, kind }: { provider?: string; kind?: string }): boolean =>
  provider !== 'google' || kind === 'form';

/**
 * These kinds need a parent; the others must come without one. It is typed as unknown so that
 * `includes` takes unchecked input.
 */
const answering: readonly unknown[] = ['pull_request_review_comment', 'document_reply'] satisfies ReplyKind[];

/**
 * A GitHub issue takes plain comments only, without the review kinds. A provider that isn't in the
 * table gets an empty list, so no kind passes.
 */
const kindsFor = ({ provider, kind }: ReplyManifest['object']): readonly ReplyKind[] =>
  provider === 'github' && kind === 'issue' ? ['issue_comment'] : (platforms[provider]?.kinds ?? []);

export function isReplyKind(
  { object, discussion_id }: ReplyManifest,
  kind: unknown,
  parent: string,
): kind is ReplyKind {
  // May be undefined for an unknown provider, but the kind check returns before it is used. The
  // `parent!` below holds because each platform with an answering kind also has a parent pattern;
  // a new one needs it too.
  const platform = platforms[object.provider];
  if (!kindsFor(object).includes(kind as ReplyKind)) return false;
  if (!answering.includes(kind)) return parent === '';
  return platform.parent!.test(parent) && (!platform.oneDiscussion || parent === discussion_id);
}

/** What `isReplyKind` takes, in words for an agent. */
export function replyKindsInWords({ object }: ReplyManifest): string {
  const answered = answersOneDiscussion(object.provider) ? 'discussion_id' : 'comment_id';
  // GitHub isn't bound to one discussion, and its parent has to be described as the first comment
  // of the thread, so it gets its own wording.
  const parent =
    object.provider === 'github' ? 'comment_id of the first comment of the thread' : `${answered} that you answer`;
  const forms = kindsFor(object).map((kind) =>
    answering.includes(kind) ? `${kind} with the ${parent} as parent_id` : `${kind} without parent_id`,
  );
  return `kind has to be ${forms.join(', or ')}`;
}

export const isReplyId = ({ object }: ReplyManifest, id: unknown): id is string =>
  typeof id === 'string' && Boolean(platforms[object.provider]?.reply.test(id));

/**
 * Compares with the very `pageId` object, so a platform is described by 'UUID' only if it reuses
 * that constant.
 */
export const replyIdInWords = ({ object }: ReplyManifest): string =>
  `native_id has to be the ${platforms[object.provider]?.reply === pageId ? 'UUID' : 'number'} that the platform gave your answer`;
