/*
 * Checks the sender rules by changing a valid record one field at a time, then by building one
 * from runtime fields, and last by choosing between a stored sender and a new one. A bad field
 * makes the whole result null. A missing account id is fine, but an empty one is not.
 */
import { expect, test } from 'vitest';
import { normalizeOriginalSender, originalSenderFromRuntime, senderForOrigin } from './sender.mjs';

const sender = { version: 1, channel: 'chat', account_id: 'work', sender_id: 'ann' };

test('knows a sender whole or not at all', () => {
  const cases: [object, object | null][] = [
    [{ name: 'Ann' }, sender],
    [{ account_id: undefined }, { version: 1, channel: 'chat', sender_id: 'ann' }],
    [{ account_id: '' }, null],
    [{ version: 2 }, null],
    [{ channel: 'x'.repeat(256) }, { ...sender, channel: 'x'.repeat(256) }],
    [{ channel: 'x'.repeat(257) }, null],
    [{ channel: 'chat\u2003' }, null],
    [{ sender_id: 'an\u0007n' }, null],
    [{ sender_id: 'an\u202en' }, null],
    [{ sender_id: 5 }, null],
  ];
  for (const [change, expected] of cases) {
    expect(normalizeOriginalSender({ ...sender, ...change }), JSON.stringify(change)).toEqual(expected);
  }
  expect(normalizeOriginalSender(null)).toBeNull();
  expect(originalSenderFromRuntime({ messageChannel: 'chat', requesterSenderId: 'ann' })).toEqual({
    version: 1,
    channel: 'chat',
    sender_id: 'ann',
  });
});

test('never gives an existing origin to somebody else', () => {
  const other = { ...sender, sender_id: 'bob' };
  expect(senderForOrigin({ original_sender: sender }, other, true)).toEqual(sender);
  // The stored null wins over a valid current sender, so a later speaker can't fill the gap.
  expect(senderForOrigin({ original_sender: null }, other, true)).toBeNull();
  expect(senderForOrigin({ original_sender: sender }, other, false)).toEqual(other);
});
