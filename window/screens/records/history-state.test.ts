import { expect, test } from 'vitest';
import type { EventPage } from './event-pages.js';
import { emptyHistory, historyStep, type HistoryEvent } from './history-state.js';

const page = (...ids: string[]): EventPage => ({
  rows: ids.map((id) => ({ id })),
  total: ids.length,
  feedbackUnavailable: false,
  next: null,
});
const after = (...events: HistoryEvent[]) => events.reduce(historyStep, emptyHistory);

test('an answer that comes after a better one changes nothing', () => {
  const read: HistoryEvent[] = [{ type: 'loading' }, { type: 'read', load: 1, page: page('a', 'b') }];
  const late: HistoryEvent[] = [
    { type: 'glimpsed', load: 1, page: page('a') },
    { type: 'read', load: 0, page: page('old') },
    { type: 'failed', load: 0, error: 'gone', from: 3 },
    { type: 'settled', load: 0 },
  ];
  expect(after(...read, ...late)).toEqual(after(...read));
});
