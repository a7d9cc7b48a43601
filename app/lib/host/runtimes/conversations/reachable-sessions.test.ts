import { expect, test } from 'vitest';
import { Failure } from '../../../contracts/failure.js';
import type { SessionRecord } from '../../../contracts/runtimes/installation.js';
import { createReachableSessions } from './reachable-sessions.js';

test('thousands of conversations are asked once, and then a few at a time', async () => {
  const reachable = createReachableSessions();
  const records = Array.from({ length: 1000 }, () => ({ hostKey: 'project' }) as SessionRecord);
  const gone = new Set<SessionRecord>();
  let asked = 0;
  const look = async () => {
    asked = 0;
    const found = await reachable(records, async (record) => {
      asked += 1;
      if (gone.has(record)) throw new Failure('original_session_not_found');
    });
    return found.length;
  };
  expect([await look(), asked]).toEqual([1000, 1000]);
  records[0] = { ...records[0]! };
  gone.add(records[0]).add(records[500]!);
  expect(await look()).toBe(999);
  expect(asked).toBeLessThan(50);
  for (let looks = 0; looks < 40; looks++) await look();
  expect(await look()).toBe(998);

  // Their application is closed.
  const closed = () => Promise.reject(new Failure('original_session_unavailable'));
  expect(await reachable(records, closed)).toEqual([]);
  expect(await look()).toBe(998);
});
