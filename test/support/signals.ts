/*
 * Builds sample signals from several providers for tests. Each builder takes a number, from which
 * the id and the time of receipt follow, and a `change` that is spread last and so wins over the
 * defaults. The change replaces top-level fields whole; nested objects such as `capture` or
 * `location` aren't merged.
 */
import { artifactIdentity } from '../../app/lib/domain/artifacts/artifact-identity.js';

/** Signals as the hosted service offers them. */

type Change = Record<string, unknown>;

/**
 * Pads to 32 hexadecimal digits, so different numbers give different ids of the same length: 26
 * becomes thirty zeros and then 1a.
 */
export const hex = (id: number) => id.toString(16).padStart(32, '0');
export const pixel =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAFUlEQVR4nGM8ISfHwMDAwMDAxAADABMuAQhqwGVhAAAAAElFTkSuQmCC';
/** It says that it has 60,000 × 60,000 dots. */
export const hugePixel = pixel.replace('AAAAMAAAAC', 'AA6mAAAOpg');

/**
 * A higher number means a later receipt: 7 gives `received_at` 1007. The 42 stands both in
 * `object_id` and in the identity, so a test that changes one has to change the other with it.
 */
export const githubComment = (id: number, change: Change = {}) => ({
  ...{ id: hex(id), provider: 'github', intake: 'inbox', topic: 'comment', event: 'issue_comment', action: 'created' },
  ...{ received_at: 1000 + id, url: 'https://github.com/acme/app/pull/7', repository: 'acme/app', object_id: '42' },
  ...{ object_kind: 'pull_request', object: artifactIdentity('github', 'pull_request', 42) },
  ...{ title: 'Plan', text: 'Please look', github_message: '{"type":"github_pr_event"}' },
  ...change,
});

/**
 * `source_event_id` follows the number as well, so two marks with different numbers differ in both
 * ids.
 */
export const mark = (id: number, change: Change = {}) => ({
  ...{ id: hex(id), provider: 'browser', intake: 'mark', topic: 'content', event: 'content.submitted' },
  ...{ received_at: 1000 + id, url: 'https://example.org/', source_event_id: `mark-${id}`, title: '', text: 'Here' },
  ...{ capture: { url: 'https://example.org/', kind: 'page' }, attachment_id: 'a'.repeat(48) },
  ...change,
});

export const share = (id: number, change: Change = {}) => ({
  ...{ id: hex(id), provider: 'share', intake: 'mark', topic: 'content', event: 'share.content_submitted' },
  ...{ received_at: 1000 + id, url: '', title: '', text: 'A thought', share_device: 'iphone', attachment_id: null },
  ...change,
});

/**
 * `occurred_at` is fixed at 999, which lies before the receipt for numbers from 0 up.
 */
export const mail = (id: number, change: Change = {}) => ({
  ...{ id: hex(id), provider: 'gmail', intake: 'inbox', topic: 'message', event: 'gmail.message_received' },
  ...{ received_at: 1000 + id, occurred_at: 999, title: 'Hello', sender: 'Ana' },
  url: 'https://mail.google.com/mail/?authuser=ana@example.org#inbox/1a',
  ...change,
});

export const websiteUpdate = (id: number, change: Change = {}) => ({
  ...{ id: hex(id), provider: 'websub', intake: 'inbox', topic: 'update', event: 'website.article_published' },
  ...{ received_at: 1000 + id, url: 'https://example.org/news', title: 'News' },
  ...change,
});

/**
 * Only two parts of the identity are used, with `externalId` renamed to `external_id`. They are
 * derived from the same 'docx' and 'token' that the object fields repeat, so these have to agree.
 */
export function documentComment(id: number, change: Change = {}) {
  const { instance, externalId } = artifactIdentity('feishu', 'docx', 'token');
  return {
    ...{ id: hex(id), provider: 'feishu', instance, external_id: externalId, object_id: 'token', object_kind: 'docx' },
    ...{ intake: 'inbox', topic: 'comment', event: 'feishu_comment_reference', received_at: 1000 + id },
    ...{ url: 'https://example.org/docx/token', location: { comment_id: '1' } },
    ...change,
  };
}

/**
 * Serves as object id, as input of the identity and as `native_id`, so all three name one issue.
 */
const issue = '0123abcd-0123-0123-0123-0123456789ab';

/**
 * The feedback repeats the provider, the address and the comment id c1 from the outer signal.
 * Changing one of them through `change` leaves its counterpart as it was.
 */
export function workspaceComment(id: number, change: Change = {}) {
  const { instance, externalId } = artifactIdentity('linear', 'issue', issue);
  const url = 'https://linear.app/acme/issue/APP-7/plan';
  const about = { type: 'collaboration_push', version: 2, provider: 'linear', native_id: issue, url };
  return {
    ...{ id: hex(id), provider: 'linear', instance, external_id: externalId, object_id: issue, object_kind: 'issue' },
    ...{ intake: 'inbox', topic: 'comment', event: 'collaboration_push', received_at: 1000 + id, url },
    location: { comment_id: 'c1' },
    workspace_feedback: { ...about, kind: 'comment', id: 'c1', body: 'Please look' },
    ...change,
  };
}
