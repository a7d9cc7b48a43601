import { expect, test } from 'vitest';
import { localize } from '../translation.js';
import { reminderDestinationName } from './reminder-labels.js';

test.each([
  [{ destination_name: '邮箱 a***@example.com' }, 'Email a***@example.com'],
  [{ destination_name: '飞书人员 · 尾号 9f3a' }, 'Feishu member · ID ending in 9f3a'],
  [{ destination_name: '飞书群' }, 'Feishu group'],
  [{ destination_name: '项目' }, '项目'],
  [{ destination_name: '手机尾号 1234', generated_destination_name: false }, '手机尾号 1234'],
])('the reminder to %j went to %s', (delivery, shown) => {
  expect(reminderDestinationName({ status: 'sent', ...delivery }, localize)).toBe(shown);
});
