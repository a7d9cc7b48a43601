import { expect, test } from 'vitest';
import {
  documentComment,
  githubComment,
  hex,
  mail,
  mark,
  share,
  websiteUpdate,
  workspaceComment,
} from '../../../../test/support/signals.js';
import { agentTarget, eventRecord } from '../../../../test/support/store/records.js';
import type { SignalRecord } from '../../contracts/reception/signals.js';
import { publicEvent, publicSignalEvent } from './event-records.js';

test('a stored event counts seconds, and keeps its conversation to itself', () => {
  const target = agentTarget({ updated_at: 1500, received_at: null, observed_at: 9000 });
  const event = publicEvent(eventRecord('a', { created_at: 1234, targets: [target] }));
  expect(event).toMatchObject({ created_at: 1.234, received_at: 2, time_unit: 'unix_s', generated_title: false });
  expect(event).not.toHaveProperty('observed_at');
  expect(event.targets).toEqual([
    expect.not.objectContaining({ relationship: expect.anything(), observed_at: expect.anything() }),
  ]);
  expect(event.targets[0]).toMatchObject({ updated_at: 1.5, received_at: null, runtime: 'codex' });
});

const comment = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: 'From the message' });
const release = { topic: 'release', tag: 'v2', occurred_at: 900, title: 'Two' };

test.each<[string, SignalRecord, object]>([
  [
    'a comment',
    githubComment(1, { github_message: comment }),
    { title: 'PR 新评论', text: 'From the message', pr_number: '7', generated_title: true, repo: 'acme/app' },
  ],
  ['one without its message', githubComment(1, { github_message: '' }), { title: 'PR 新评论', text: 'Please look' }],
  [
    'a release',
    githubComment(1, release),
    { title: '版本发布', text: 'Two', handling: 'record', release_tag: 'v2', occurred_at: 900, generated_title: true },
  ],
  ['a prerelease', githubComment(1, { ...release, prerelease: true }), { title: '预发行版发布' }],
  [
    'a mark',
    mark(1, { capture: { kind: 'element' } }),
    { title: '选区标记', captureKind: 'element', object: { title: 'https://example.org/' }, generated_title: true },
  ],
  ['a mail', mail(1), { title: 'Hello', text: 'Ana', occurred_at: 999, generated_title: false }],
  ['a share', share(1), { title: '系统分享', text: 'A thought', share_device: 'iphone', generated_title: true }],
  ['a website', websiteUpdate(1), { title: 'News', generated_title: false }],
  ['a document comment', documentComment(1), { title: '新评论', generated_title: true, text: '' }],
  [
    'a workspace comment',
    workspaceComment(1),
    { title: '新评论', text: 'Please look', handling: 'record', event_items: [{ comment_id: 'c1' }] },
  ],
  [
    'a delivered signal',
    githubComment(1, { target_status: 'failed', target_updated_at: 5500, target_error: 'x' }),
    { updated_at: 5.5, targets: [{ id: 'saved-result', status: 'failed', updated_at: 5.5, last_error: 'x' }] },
  ],
])('%s as a saved signal', (_name, signal, shown) => {
  const common = { id: `signal:${hex(1)}`, saved_signal: true, created_at: 1001 };
  expect(publicSignalEvent(signal)).toMatchObject({ ...common, ...shown });
});
