/*
 * Specifies how a platform's message, carried as JSON text in a payload, becomes a title, text and
 * link to show, and how the stored title depends on the deliveries. Messages of a known type get
 * generated titles and an item for each change; other content keeps its own words and has no
 * items. Single messages come first, then cleaned text, batches and plain content, and last
 * `recordedEventTitle`.
 */
import { expect, test } from 'vitest';
import english from '../../../locales/en.json' with { type: 'json' };
import { translate } from '../../../locales/translation.js';
import { eventPresentation, recordedEventTitle } from './event-presentation.js';

/**
 * A field value that tells a reader nothing. The Linear case expects a sentence that points to
 * Linear in its place; the capital letters have to be recognized too.
 */
const uuid = '01234567-89ab-cdef-0123-456789ABCDEF';
const review = `<!-- tavirn-review:v2:${'a'.repeat(64)} -->`;
const origin = `<!--tavirn-origin:v3:k.1-x_y-->`;
/**
 * A GitLab instance on plain http. A link under it is kept, while one whose host merely begins
 * with its name, or one that carries a user name, must come out empty.
 */
const merge = { type: 'gitlab_comment_reference', instance_url: 'http://git.lan' };
const bitbucket = { type: 'collaboration_push', provider: 'bitbucket' };

// A missing side is shown as a dash: a position with only `to: 4` gives `a.ts (— → 4)`, and a
// field without values gives `— → —`. A frame with a duration becomes a range: 7 and 3 more give
// `#7–#10`. An empty `position` is enough to make a comment inline. The action `constructor` must
// find no title of its own and end at the general one.
test.each([
  [
    { type: 'collaboration_push', reference: { parent: 'c1', id: 'c2', body: 'Why?' } },
    '新讨论回复',
    { text: 'Why?', discussion_id: 'c1' },
  ],
  [{ ...bitbucket, position: { path: 'a.ts', to: 4 }, action: 'edited' }, '评论已编辑', { path: 'a.ts (— → 4)' }],
  [
    { type: 'collaboration_push', provider: 'frameio', position: { frame: 7, duration_frames: 3 } },
    '新评论',
    { path: '#7–#10' },
  ],
  [
    {
      type: 'collaboration_push',
      kind: 'fields',
      fields: [{ field: 'state', before: 'Todo', after: 'Done' }, { field: 'due' }],
    },
    '状态更新',
    { text: 'Todo → Done\n— → —' },
  ],
  [
    { type: 'collaboration_push', provider: 'linear', kind: 'fields', fields: [{ field: 'stateId', after: uuid }] },
    '状态更新',
    { text: '状态已更新。打开 Linear 查看前后状态。', generated_text: true },
  ],
  [{ type: 'google_docs_comment', action: 'edited' }, 'Google Drive · 编辑批注', {}],
  [{ type: 'gitee_pr_event' }, 'Gitee PR · 状态更新', {}],
  [
    { ...merge, position: {}, url: 'http://git.lan/a/-/merge_requests/3#n' },
    'GitLab MR · 新行评论',
    { source_url: 'http://git.lan/a/-/merge_requests/3#n' },
  ],
  [{ ...merge, url: 'http://git.lan.evil/a/-/merge_requests/3' }, 'GitLab MR · 新评论', { source_url: '' }],
  [{ ...merge, url: 'https://ana@git.lan/' }, 'GitLab MR · 新评论', { source_url: '' }],
  [
    { type: 'notion_comment_reference', database_id: 'd' },
    'Notion · 条目评论交办',
    { text: '来源为 Notion 数据库条目的讨论。' },
  ],
  [
    { type: 'notion_comment_reference', page_id: 'p', block_id: 'b' },
    'Notion · 块评论交办',
    { text: '来源为 Notion 页面的讨论。' },
  ],
  [
    { type: 'lark_comment_reference', reference: { action: 'add_reply' } },
    'Lark · 讨论回复交办',
    { text: '来源为Lark成果中的讨论。' },
  ],
  [{ type: 'feishu_doc_event', event_type: 'edit' }, '文档已更新', {}],
  [{ type: 'github_pr_event', event_type: 'pull_request', action: 'closed', pr_merged: true }, 'PR 已合并', {}],
  [{ type: 'github_issue_event', event_type: 'issue_comment' }, 'Issue 新评论', {}],
  [{ type: 'github_pr_event', event_type: 'pull_request', action: 'constructor' }, 'PR 状态已更新', {}],
])('%j is presented as %s', (event, title, more) => {
  const presentation = eventPresentation({ message: JSON.stringify(event) });
  expect(presentation).toMatchObject({ generated_title: true, title, ...more });
  // A single message has one item that repeats the presentation. `toEqual` treats undefined as
  // absent, so the list itself is left out of the comparison.
  expect(presentation.event_items).toEqual([{ ...presentation, event_items: undefined }]);
  // Wording supplied by the program must have an English translation without Chinese characters.
  // Text not marked as generated is left out, since it may be a person's own.
  const ownWords = [title, presentation.generated_text ? presentation.text! : ''];
  for (const text of ownWords) expect(translate(text, english, 'en')).not.toMatch(/\p{Script=Han}/u);
});

// A pull request's body loses both markers, but a comment loses only the review marker and keeps
// the one for the origin. The event arrives as `text` here, which is read like `message`.
test('markers for machines are not shown', () => {
  const body = `Please look. ${review}${origin}`;
  const shown = (event_type: string) =>
    eventPresentation({ text: JSON.stringify({ type: 'github_pr_event', event_type, body, path: 'a', line: null }) });
  expect(shown('pull_request').text).toBe('Please look.');
  expect(shown('issue_comment')).toMatchObject({ text: `Please look. ${origin}`, path: 'a' });
  // `line: null` has to disappear and not be carried along as null.
  expect(shown('issue_comment')).not.toHaveProperty('line');
});

test('a batch is one event with an item for each change', () => {
  const change = { type: 'github_pr_event', event_type: 'issue_comment', url: 'https://github.com/a' };
  // `null` and the unknown type `ping` are dropped, so the title counts two of the four entries.
  // Two changes leave the batch without a link, even though theirs are equal; a batch with one
  // usable change takes over its link.
  const events = [null, { ...change, body: 'One' }, { type: 'ping' }, { ...change, body: 'Two' }];
  const batch = (list: unknown[]) =>
    eventPresentation({ message: JSON.stringify({ type: 'github_feedback_batch', events: list }) });
  expect(batch(events)).toMatchObject({ title: 'PR 事件汇总（2 条）', text: 'One\n\nTwo', source_url: '' });
  expect(batch(events.slice(0, 2)).source_url).toBe('https://github.com/a');
});

// The last column is true where no title was given and 外部事件 had to stand in. A JSON object gives
// its `body` as text and an array gives none, while the bare number `12` is kept as plain words. A
// payload of `null` is accepted.
test.each([
  [{ message: 'plain words' }, '外部事件', 'plain words', true],
  [{ message: '{"body":"from JSON"}', title: 'Own' }, 'Own', 'from JSON', false],
  [{ message: '[1]', notification: { title: 'Named' } }, 'Named', '', false],
  [{ message: '12' }, '外部事件', '12', true],
  [null, '外部事件', '', true],
])('content of no known kind is shown as it came: %j', (payload, title, text, generated_title) => {
  expect(eventPresentation(payload)).toEqual({ title, text, generated_title, source_url: '' });
});

// A skipped self reply gets its own title in Notion but not on GitHub. In Feishu a skipped comment
// counts as a record even without a reason, and once it is `done` the stored title stays.
test.each([
  ['notion', 'confirmed_self_reply', 'skipped', 'Notion · 交办完成'],
  ['feishu', undefined, 'skipped', '飞书 · 评论记录'],
  ['feishu', undefined, 'done', 'Stored'],
  ['github', 'confirmed_self_reply', 'skipped', 'Stored'],
])('the stored title of a %s event, %s and %s, is %s', (provider, skip_reason, status, title) => {
  const reply = { target_type: 'openclaw', status, ...(skip_reason && { skip_reason }) };
  // Stands beside the reply to show that it does not hide the reply's result. Alone, it leaves the
  // title as stored.
  const reminder = { target_type: 'feishu', status: 'sent' };
  const event = { provider, event_kind: `${provider}_comment_reference`, title: 'Stored' };
  expect(recordedEventTitle({ ...event, targets: [reply, reminder] })).toBe(title);
  expect(recordedEventTitle({ ...event, targets: [reminder] })).toBe('Stored');
});
