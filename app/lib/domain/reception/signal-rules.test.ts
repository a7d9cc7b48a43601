/*
 * Runs the two signal checks against items from the support builders, each changed in a detail or
 * two. Accepted items must come back from the check, and refused ones must throw the code of their
 * own family, or the general collaboration code where no family applies. The later tests take the
 * addresses and identities of artifacts, where several fields of one item have to agree with each
 * other.
 */
import { expect, test } from 'vitest';
import {
  documentComment,
  githubComment,
  mail,
  mark,
  share,
  websiteUpdate,
  workspaceComment,
} from '../../../../test/support/signals.js';
import { artifactIdentity } from '../artifacts/artifact-identity.js';
import { checkCollaborationSignals, checkGithubSignals } from './signal-rules.js';

type Change = Record<string, unknown>;

const repository = 'https://github.com/acme/app';
const opened = {
  topic: 'issue',
  object_kind: 'issue',
  event: 'issues',
  action: 'opened',
  occurred_at: 5,
  number: 7,
  url: `${repository}/issues/7`,
};
/**
 * The blank in the tag is deliberate: the address must carry it as %20, which the row with the raw
 * blank shows.
 */
const released = {
  topic: 'release',
  object_kind: 'release',
  event: 'release',
  action: 'published',
  occurred_at: 5,
  prerelease: false,
  tag: 'v 1',
  url: `${repository}/releases/tag/v%201`,
};

// Each change is laid over a valid comment. A comment may have a negative received_at, but an
// issue or a release needs positive times, an object_kind equal to its topic and the exact
// address.
test.each<[string, Change, boolean]>([
  ['a comment', {}, true],
  ['an old comment', { received_at: -5 }, true],
  ['another topic', { topic: 'star' }, false],
  ['an issue', opened, true],
  ['an issue at the address of a pull request', { ...opened, url: `${repository}/pull/7` }, false],
  ['a release', released, true],
  ['a release whose tag is not encoded', { ...released, url: `${repository}/releases/tag/v 1` }, false],
  ['a release with half a character', { ...released, tag: '\ud800' }, false],
])('GitHub: %s', (_, change, valid) => {
  // The call is wrapped so that toThrow can run it and catch the Failure itself.
  const check = () => checkGithubSignals([githubComment(1, change)]);
  if (valid) expect(check()).toHaveLength(1);
  else expect(check).toThrow('invalid_github_signal_response');
});

const status = workspaceComment(1).workspace_feedback;
/**
 * A status change must carry exactly one field, so a count of 1 passes and 2 is refused.
 */
const fields = (count: number) => ({ ...status, kind: 'fields', fields: Array(count).fill({ field: 'state' }) });
const refused = 'invalid_collaboration_signal_response';

// The third entry is the expected code; a row without it must pass. The two long marks stand on
// either side of the limit of 12,002 characters. The provider "constructor" is a name that plain
// objects inherit, so it must not be taken for a family.
test.each<[string, unknown, string?]>([
  ['a mark without a picture', mark(1, { attachment_id: null })],
  ['a mark that names none', mark(1, { attachment_id: undefined }), 'invalid_browser_mark'],
  ['a long mark', mark(1, { text: 'x'.repeat(12_002) })],
  ['a longer mark', mark(1, { text: 'x'.repeat(12_003) }), 'invalid_browser_mark'],
  ['a mark with a login', mark(1, { url: 'https://me@example.org/' }), 'invalid_browser_mark'],
  ['a mark of another page', mark(1, { url: 'https://example.com/' }), 'invalid_browser_mark'],
  ['a shared text', share(1)],
  ['an empty share', share(1, { text: '' }), 'invalid_system_share'],
  ['a shared script', share(1, { url: 'javascript:alert(1)' }), 'invalid_system_share'],
  ['a mail', mail(1)],
  ['a mail with more than its head', mail(1, { text: 'Dear all' }), 'invalid_gmail_signal_response'],
  ['a mail elsewhere', mail(1, { url: 'https://example.org/mail/' }), 'invalid_gmail_signal_response'],
  ['an article', websiteUpdate(1)],
  ['an article without a title', websiteUpdate(1, { title: '  ' }), refused],
  ['a comment on a document', documentComment(1)],
  ['a document without an address', documentComment(1, { url: '' }), refused],
  [
    'a whiteboard without an address',
    documentComment(1, {
      url: '',
      object_kind: 'whiteboard',
      external_id: artifactIdentity('feishu', 'whiteboard', 'token').externalId,
    }),
  ],
  ['the comment of another document', documentComment(1, { object_id: 'other' }), 'artifact_identity_invalid'],
  ['the status of a document', documentComment(1, { topic: 'status' }), refused],
  ['a comment on an issue', workspaceComment(1)],
  ['an issue under a query', workspaceComment(1, { url: `${workspaceComment(1).url}?a` }), refused],
  ['a new status', workspaceComment(1, { topic: 'status', intake: 'flow', workspace_feedback: fields(1) })],
  ['two at once', workspaceComment(1, { topic: 'status', intake: 'flow', workspace_feedback: fields(2) }), refused],
  ['a notification', { ...share(1), provider: 'mac-notifications' }, refused],
  ['an unknown provider', { ...share(1), provider: 'constructor' }, refused],
  ['nothing', null, refused],
])('%s', (_, item, code) => {
  if (code) expect(() => checkCollaborationSignals([item])).toThrow(code);
  else expect(checkCollaborationSignals([item])).toEqual([item]);
});

// The bitbucket id ends in "_7", and that last part is the number which the address has to repeat.
test.each([
  ['figma', 'file', 'abcDEF123', 'https://www.figma.com/design/abcDEF123'],
  ['clickup', 'task', 'a1', 'https://app.clickup.com/t/a1'],
  ['bitbucket', 'pull_request', '0123abcd-0123-0123-0123-0123456789ab_7', 'https://bitbucket.org/a/b/pull-requests/7'],
])('%s has one address for an artifact', (provider, kind, id, url) => {
  const { instance, externalId } = artifactIdentity(provider, kind, id);
  // The address goes into the item and into its feedback alike, so the two agree and only the form
  // of the address can decide.
  const at = (url: string) =>
    workspaceComment(1, {
      provider,
      instance,
      url,
      object_id: id,
      object_kind: kind,
      external_id: externalId,
      workspace_feedback: { ...status, provider, native_id: id, url },
    });
  expect(checkCollaborationSignals([at(url)])).toHaveLength(1);
  // One more digit makes another artifact: pull request 7 becomes 70, while object_id stays the
  // same.
  expect(() => checkCollaborationSignals([at(`${url}0`)])).toThrow(refused);
});

test('a comment in an office document names the document twice', () => {
  const { instance, externalId } = artifactIdentity('google', 'spreadsheet', 'sheet1');
  const comment = documentComment(1, {
    provider: 'google',
    instance,
    external_id: externalId,
    object_id: 'sheet1',
    object_kind: 'spreadsheet',
    event: 'google_docs_comment',
    action: 'edited',
    url: 'https://docs.google.com/spreadsheets/d/sheet1/edit',
    location: { document_id: 'sheet1', comment_id: 'AAA~1' },
  });
  expect(checkCollaborationSignals([comment])).toHaveLength(1);
  // Only the location changes. The address and the identity still name sheet1, so the refusal
  // comes from comparing document_id with object_id.
  const elsewhere = { ...comment, location: { document_id: 'sheet2', comment_id: 'AAA~1' } };
  expect(() => checkCollaborationSignals([elsewhere])).toThrow(refused);
});
