/*
 * Asks for the operation of each path twice, without data as a read and with an empty object as a
 * change, and compares both answers with the table. Undefined means that such a call may not be
 * made.
 */
import { expect, test } from 'vitest';
import { reviewOperation } from './operations.js';

const id = 'a1'.repeat(24);
const round = `/api/collaboration/v1/spaces/${id}`;
const cursor = `cursor=1700000000000%3A${id}`;

// Columns: path, operation as a read, operation as a change. Query parameters count in one order
// only, and a path with ".." is matched as it stands, not resolved first.
test.each([
  [round, 'review-read', undefined],
  [`${round}/members`, 'review-read', undefined],
  [`${round}/feedback?order=newest&limit=20&${cursor}`, 'review-read', undefined],
  [`${round}/feedback?${cursor}`, 'review-read', undefined],
  [`${round}/feedback?limit=20`, undefined, undefined],
  [`${round}/feedback?${cursor}&order=newest`, undefined, undefined],
  [`${round}/feedback/${id}`, 'review-read', undefined],
  [`${round}/feedback/${id}/image`, 'review-result', undefined],
  [`${round}/activate`, undefined, 'review-create'],
  [`${round}/delete`, undefined, undefined],
  [round.toUpperCase(), undefined, undefined],
  ['/api/collaboration/v1/spaces', undefined, 'review-create'],
  ['/api/collaboration/v1/device/events', undefined, 'review-read'],
  [`/api/v1/../collaboration/v1/spaces/${id}`, undefined, undefined],
])('%s', (path, read, change) => {
  expect([reviewOperation(path), reviewOperation(path, {})]).toEqual([read, change]);
});
