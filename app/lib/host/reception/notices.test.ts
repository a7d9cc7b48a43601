import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256, writeJournal } from '../../../../test/support/store/journal.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { notificationResults, readNotificationEvent } from './notices.js';

test('a notice is found by its event, and taken only when it is whole and private', () => {
  const folder = temporaryFolder();
  const key = sha256('github\0comment');
  const read = () => readNotificationEvent(folder, 'github', 'comment', 'task');
  expect(read()).toBeNull();
  const file = join(folder, `${key}.json`);
  writeJournal(file, { version: 1, key, deliveries: [] });
  writeJournal(join(folder, `${sha256('task\0task')}.json`), { version: 1, key: sha256('task\0task'), deliveries: [] });
  expect(read()).toMatchObject({ key });
  expect(readNotificationEvent(folder, 'github', '', 'task')).toMatchObject({ key: sha256('task\0task') });

  chmodSync(file, 0o640);
  expect(read).toThrow('invalid_notification_storage');
  writeJournal(file, '{');
  expect(read).toThrow('invalid_notification_storage');
  writeJournal(file, { version: 1, key: 'other', deliveries: [] });
  expect(read).toThrow('invalid_notification_journal');
});

test('each delivery becomes a destination of the event', () => {
  const results = (target: object, senderActive = false) =>
    notificationResults(
      { version: 1, key: 'k', deliveries: [{ target: { id: 't', ...target }, status: 'running', updated: 5 }] },
      senderActive,
    )[0];
  expect(results({ name: 'Team', location: 'Team', kind: 'webhook', provider: 'lark' })).toEqual({
    id: 'notice-k-t',
    notification_event: 'k',
    notification_destination: 't',
    target_type: 'lark',
    destination_name: 'Team',
    generated_destination_name: true,
    status: 'uncertain',
    last_error: '',
    updated_at: 5,
  });
  expect(results({ name: 'Team', location: 'Team', receiver: 'chat_id' }, true)).toMatchObject({
    target_type: 'feishu',
    generated_destination_name: false,
    status: 'running',
  });
  expect(results({ name: '飞书提醒接收人', location: '已有飞书接收人' })).toMatchObject({
    generated_destination_name: true,
  });
  expect(() => results({ provider: 'mail' })).toThrow('invalid_notification_provider');
});
