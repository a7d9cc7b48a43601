import { expect, test } from 'vitest';
import { checkCollaborationSignals } from '../../reception/signal-rules.js';
import { feishuReference, unboundCommentSignal } from './reference.js';

const notice = {
  file_type: 'docx',
  file_token: 'doc',
  notice_type: 'add_comment',
  from_user_id: { open_id: 'ou_ana' },
  to_user_id: { open_id: 'ou_bot' },
};
const event = {
  app_id: 'cli_app',
  event_type: 'drive.notice.comment_add_v1',
  event_id: 'event',
  tenant_key: 'acme',
  create_time: '1760000000000',
  comment_id: '7000000000000000001',
  reply_id: '7000000000000000002',
  is_mentioned: true,
  notice_meta: notice,
};
const read = (change: object = {}, inNotice: object = {}, provider: 'feishu' | 'lark' = 'feishu') =>
  feishuReference(
    { ...event, notice_meta: { ...notice, ...inNotice }, ...change },
    { appId: 'cli_app', botId: 'ou_bot', provider },
    1_760_000_001,
  );

test('a comment that mentions the bot becomes a reference without its text', () => {
  expect(read({ text: 'secret' })).toEqual({
    version: 2,
    app_id: 'cli_app',
    tenant_key: 'acme',
    event_id: 'event',
    file_type: 'docx',
    file_token: 'doc',
    comment_id: '7000000000000000001',
    reply_id: '7000000000000000002',
    action: 'add_comment',
    received_at: 1_760_000_001,
    occurred_at: 1_760_000_000_000,
    from_open_id: 'ou_ana',
    to_open_id: 'ou_bot',
  });
  expect(read({}, { file_type: 'board' })).toMatchObject({ file_type: 'whiteboard' });
});

test.each([
  [{ app_id: 'cli_other' }, {}],
  [{ event_type: 'drive.file.edit_v1' }, {}],
  [{ is_mentioned: undefined }, {}],
  [{}, { is_mentioned: false }],
  [{}, { to_user_id: { open_id: 'ou_ben' } }],
  [{}, { notice_type: 'resolve' }],
])('%j with the notice %j is for somebody else', (change, inNotice) => {
  expect(read(change, inNotice)).toBeUndefined();
});

test.each([
  ['unsupported_document_type', {}, { file_type: 'slides' }],
  ['invalid_feishu_reference', { comment_id: '12a' }, {}],
  ['invalid_feishu_reference', { tenant_key: 'a.b' }, {}],
  ['invalid_feishu_reference', {}, { file_token: '../x' }],
])('fails with %s for %j with the notice %j', (code, change, inNotice) => {
  expect(() => read(change, inNotice, 'lark')).toThrow(code);
});

test('what waits for a conversation fits into the inbox, and one comment is always the same signal', () => {
  const signal = (change: object, kind = 'docx', url = 'https://acme.feishu.cn/docx/doc') =>
    unboundCommentSignal('feishu', read(change, { file_type: kind })!, url);
  const known = signal({});
  expect(checkCollaborationSignals([known, signal({}, 'board', '')])).toHaveLength(2);
  expect(signal({ event_id: 'again', create_time: '' }).id).toBe(known.id);
  expect(signal({ reply_id: '3' }).id).not.toBe(known.id);
});
