import { expect, test } from 'vitest';
import { eventPresentation } from './event-presentation.js';
import { domainEventPresentation } from './generated-copy.js';

const both = { generated_title: true, generated_text: true };
const title = { generated_title: true, generated_text: false };
const uuid = '01234567-89ab-cdef-0123-456789abcdef';
const neither = { generated_title: false, generated_text: false };

test.each([
  [
    'github',
    { type: 'github_pr_event', event_type: 'pull_request', action: 'closed', pr_merged: true, body: 'Done' },
    title,
  ],
  [
    'github',
    { type: 'github_issue_event', event_type: 'issue_comment', action: 'edited', body: 'Issue 新评论' },
    title,
  ],
  ['feishu', { type: 'feishu_doc_event', event_type: 'update' }, title],
  ['gitlab', { type: 'gitlab_comment_reference', reference: { position: {} } }, title],
  ['lark', { type: 'lark_comment_reference', reference: { action: 'add_reply' } }, both],
  ['notion', { type: 'notion_comment_reference', reference: { database_id: 'd', page_id: 'p', block_id: 'b' } }, both],
  ['google', { type: 'google_docs_comment', action: 'edited' }, title],
  ['figma', { type: 'collaboration_push', parent: 'c1', body: 'Why?' }, title],
  [
    'linear',
    { type: 'collaboration_push', provider: 'linear', kind: 'fields', fields: [{ field: 'stateId', before: uuid }] },
    both,
  ],
  ['github', { type: 'github_issue_event', event_type: 'milestone' }, title],
])('knows its own copy for %s again: %j', (provider, payload, flags) => {
  const { title, text, event_items } = eventPresentation({ message: JSON.stringify(payload) });
  expect(domainEventPresentation({ provider, title, text, event_items })).toMatchObject({
    ...flags,
    event_items: [flags],
  });
});

test.each([
  ['gitlab', 'GitLab · 交办完成', true],
  ['feishu', '飞书 · 评论记录', true],
  ['github', 'GitHub · 交办完成', false],
])('the title of %s feedback that was only recorded, %s, is its own: %s', (provider, title, own) => {
  expect(domainEventPresentation({ provider, title }).generated_title).toBe(own);
});

test('a batch is its own copy when all of its members are', () => {
  const change = { kind: 'pull_request', action: 'opened', title: 'PR 已创建' };
  const batch = { provider: 'github', title: 'PR 事件汇总（2 条）', event_items: [change, change] };
  expect(domainEventPresentation(batch).generated_title).toBe(true);
  const written = { ...batch, event_items: [change, { ...change, title: 'Mine' }] };
  expect(domainEventPresentation(written).generated_title).toBe(false);
});

test('the same words are not its own for another platform or kind', () => {
  const own = 'Notion · 块评论交办';
  expect(
    domainEventPresentation({ provider: 'notion', event_kind: 'notion_comment_reference', title: own }),
  ).toMatchObject(title);
  expect(domainEventPresentation({ provider: 'github', event_kind: 'pull_request', title: own })).toMatchObject(
    neither,
  );
  expect(domainEventPresentation({ provider: 'gitee', event_kind: 'pull_request', title: 'PR 已创建' })).toMatchObject(
    neither,
  );
});
