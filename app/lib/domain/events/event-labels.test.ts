/*
 * Pins the words a reader sees for an event: its headline, source line, website badge and delivery
 * result. Most calls pass no translator, so the expected strings are the Chinese source texts
 * themselves; the delivery cases go through the English catalogue and compare a fragment. Events
 * are given few members, so a case shows which of them decide the outcome.
 */
import { expect, test } from 'vitest';
import english from '../../../locales/en.json' with { type: 'json' };
import { translate } from '../../../locales/translation.js';
import type { ShownEvent } from '../../contracts/artifacts/event-views.js';
import { browserEventLabel, conversationResultText, eventDisplayTitle, eventSourceLabel } from './event-labels.js';

// An `element` capture counts as a region, hence 选区反馈. The title `$& {p0}` looks like a
// replacement pattern and a placeholder at once and must come out literally. Two `authuser` values
// leave the mailbox undecided, so the source is empty. The kind `constructor` must miss the table
// of document kinds and reach the general name.
test.each<[event: ShownEvent, title: string, source: string]>([
  [{ roundId: 'r', captureKind: 'element', collaborationTitle: 'Pricing' }, '选区反馈', 'Pricing'],
  [{ roundId: 'r', capture: { kind: 'page' } }, '新评论', '网页协作'],
  [{ provider: 'browser', intake: 'mark', captureKind: 'text' }, '个人：划词标记', '浏览器助手'],
  [
    {
      provider: 'gmail',
      kind: 'gmail.message_received',
      title: '$& {p0}',
      source_url: 'https://mail.google.com/mail/?authuser=a@b.c',
    },
    '新邮件：$& {p0}',
    'a@b.c',
  ],
  [{ provider: 'gmail', source_url: 'https://mail.google.com/mail/?authuser=a@b.c&authuser=d@e.f' }, '外部事件', ''],
  [
    { provider: 'lark', event_kind: 'lark_comment_reference', action: 'add_reply', object: { kind: 'sheet' } },
    '新讨论回复',
    'Lark 电子表格',
  ],
  [{ provider: 'feishu', object: { kind: 'constructor' } }, '外部事件', '飞书云文档'],
  [
    { provider: 'gitee', event_items: [{ kind: 'gitee_comment_reference', path: 'a.ts' }], repo: 'a/b', pr_number: 4 },
    'PR 新行评论',
    'a/b #4',
  ],
  [{ provider: 'github', title: '新评论', repo: 'a/b', release_tag: 'v1' }, '新评论', 'a/b · v1'],
  [{ object: { provider: 'notion', kind: 'database' } }, '外部事件', 'Notion 数据库'],
  [{ provider: 'elsewhere' }, '外部事件', '来源平台'],
])('%j', (event, title, source) => {
  expect([eventDisplayTitle(event), eventSourceLabel(event)]).toEqual([title, source]);
});

// The stub answers the same for every text, so an unchanged title proves that its answer was not
// used for a person's words.
test('only titles that the system wrote are translated', () => {
  const translated = () => 'translated';
  expect(eventDisplayTitle({ title: '连接 GitHub' }, translated)).toBe('连接 GitHub');
  expect(eventDisplayTitle({ title: '新评论', generated_title: true }, translated)).toBe('translated');
});

test('only website feedback has a badge', () => {
  expect(browserEventLabel({ provider: 'browser' })).toBe('');
  expect(browserEventLabel({ roundId: 'r', captureKind: 'text' }, undefined, { includeKind: true })).toBe(
    '协作 · 划词',
  );
});

// The third column is a fragment of the English sentence. A self reply in Notion has its own
// wording, without the loops that the Lark case mentions. `handling: 'record'` explains the result
// only while there is no target, and `unbound` wins over it because the binding state is looked up
// earlier.
test.each<[event: ShownEvent, target: Record<string, string> | undefined, said: string]>([
  [{ provider: 'feishu' }, { status: 'failed' }, 'Feedback from Feishu couldn’t be delivered.'],
  [{ provider: 'notion' }, { status: 'skipped', skip_reason: 'confirmed_self_reply' }, 'and won’t be sent back'],
  [{ provider: 'lark' }, { status: 'skipped', skip_reason: 'confirmed_self_reply' }, 'to prevent reply loops'],
  [{ provider: 'github', event_kind: 'pull_request' }, { status: 'skipped' }, 'content of a GitHub PR'],
  [{ provider: 'github' }, { status: 'skipped' }, 'does not record the specific reason'],
  [{ provider: 'github', handling: 'record' }, undefined, 'did not generate any new tasks'],
  [{ provider: 'github', binding_status: 'unbound', handling: 'record' }, undefined, 'isn’t linked to a conversation'],
  [{ provider: 'github', targets: [{ target_type: 'lark' }] }, undefined, 'message notifications'],
  [{ provider: 'github', binding_status: 'registered' }, { status: 'sent' }, 'The linked conversation was found.'],
  [{ object: { provider: 'gitlab' } }, undefined, 'This event came from GitLab.'],
])('the delivery of %j to %j', (event, target, said) => {
  expect(conversationResultText(event, target, (text) => translate(text, english, 'en'))).toContain(said);
});
