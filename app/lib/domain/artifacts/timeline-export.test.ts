/*
 * Exports one small conversation and checks the order, the nodes and the file name. The delivery
 * states are all equal, so only the observation can split the run.
 */
import { expect, test } from 'vitest';
import { conversationRecord, timelineEntry } from '../../../../test/support/store/records.js';
import { timelineExport, timelineFileName, type TimelineSnapshot } from './timeline-export.js';

const pace = { due: false, rest: async () => {} };

test('an export groups by what was recorded, and leaves the entries as they are stored', async () => {
  const delivery = (id: string, occurred_at: number) =>
    timelineEntry({
      id,
      occurred_at,
      observed_at: occurred_at,
      kind: 'delivery',
      status: 'pending',
      event_id: 'event',
      source: { module: 'history', id: 'task' },
      observation_id: `of ${id}`,
    });
  // Given out of order, so the export has to sort: 'a' and 'b' form a run, and 'c' starts a new
  // node because its observation lists 'task' as changed.
  const entries = [delivery('c', 3), delivery('a', 1), delivery('b', 2)];
  // Nothing in the entries tells that the third was a change.
  const observations = [{ id: 'of c', targets: [{ id: 'task', changed: true }] }];
  const snapshot = { revision: 4, conversation: conversationRecord(), entries, observations } as unknown;
  const exported = await timelineExport(snapshot as TimelineSnapshot, '', pace, Date.UTC(2026, 2, 3));
  expect(exported).toMatchObject({
    format: 'tavirn.conversation-timeline',
    version: 1,
    exported_at: '2026-03-03T00:00:00.000Z',
    nodes: [
      { id: 'a', entry_ids: ['a', 'b'] },
      { id: 'c', entry_ids: ['c'] },
    ],
  });
  // `toEqual` would fail on an added `recorded_change`, so this also proves that the mark stays
  // out of the export.
  expect(exported.entries).toEqual([entries[1], entries[2], entries[0]]);
  // Months count from zero in `Date.UTC`, so 2 is March.
  expect(timelineFileName('c'.repeat(64), Date.UTC(2026, 2, 3))).toBe('Tavirn-timeline-cccccccccccc-2026-03-03.json');
});
