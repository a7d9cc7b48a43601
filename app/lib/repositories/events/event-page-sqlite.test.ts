/*
 * Tests reading events page by page: storeWith writes a list into a fresh state file, and page
 * reads it with a limit of 50 unless the query sets another. The cases follow a cursor through all
 * pages while an event is added, then check the order of ids within one moment, and the filters
 * with their totals.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { agentTarget, device, eventId, eventRecord } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { EventBody } from '../../data-contracts/index.js';
import type { EventPageQuery } from './event-page-sqlite.js';
import { eventsRepository as events } from './events-sqlite.js';

function storeWith(list: EventBody[]): string {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  events.saving(statePath, device, (save) => list.forEach((event) => save(event)));
  return statePath;
}

const page = (statePath: string, query: Partial<EventPageQuery> = {}) =>
  events.page(statePath, device, { limit: 50, ...query });

// The ids decide how positions are compared: canonical ones by plain string order, but a single
// imported id brings in compareIds. In the third case e2 becomes E2. The status filter leads to
// the search that reads payloads.
test.each([
  ['canonical ids', (name: string) => eventId(name), false],
  ['one imported id', (name: string) => (name === 'e3' ? 'Imported' : eventId(name)), false],
  ['only imported ids', (name: string) => (name.endsWith('2') ? name.toUpperCase() : name), false],
  ['canonical ids and a filter', (name: string) => eventId(name), true],
  ['imported ids and a filter', (name: string) => name, true],
])('with %s, walking the pages shows every event once', async (_name, idOf, filtered) => {
  const at = (name: string, created_at: number) => eventRecord(name, { id: idOf(name), created_at });
  // Events 0 to 4 get time 0, 5 to 9 get 1000 and the last two 2000, so pages of two also end in
  // the middle of a moment.
  const list = Array.from({ length: 12 }, (_, index) => at(`e${index}`, 1000 * Math.floor(index / 5)));
  const statePath = storeWith(list);
  const query = { limit: 2, ...(filtered && { status: 'pending' }) };
  const seen: string[] = [];
  let cursor: EventPageQuery['cursor'] = null;
  for (let more = true; more;) {
    const found = await page(statePath, { ...query, cursor });
    expect(found.total).toBe(seen.length === 0 ? 12 : 13);
    seen.push(...found.rows.map(({ id }) => id));
    const last = found.rows.at(-1)!;
    // A created_at of 0 counts as missing, so received_at gives the time. The cursor takes
    // seconds.
    cursor = { time: (last.created_at || last.received_at!) / 1000, id: last.id };
    more = found.more;
    // The new event lies before the cursor, so the walk must not show it, but the total rises to
    // 13. A total remembered from the first search no longer holds.
    if (seen.length === 2) events.save(statePath, device, at('newer', 9000));
  }
  expect(seen.toSorted()).toEqual(list.map(({ id }) => id).toSorted());
  expect(await page(statePath, { ...query, cursor })).toEqual({ rows: [], total: 13, more: false });
});

test('a page goes on after a saved signal, and ids of one time stand in their order', async () => {
  const statePath = storeWith(['b', 'A', 'a', 'é', 'f'].map((id) => eventRecord(id, { id, created_at: 1234 })));
  const ids = async (query?: Partial<EventPageQuery>) => (await page(statePath, query)).rows.map(({ id }) => id);
  // Ordered by bytes this would be A, a, b, f, é.
  expect(await ids()).toEqual(['a', 'A', 'b', 'é', 'f']);
  expect(await ids({ cursor: { time: 1.234, id: 'A' } })).toEqual(['b', 'é', 'f']);

  const plain = storeWith([eventRecord('x', { created_at: 1000 }), eventRecord('y', { created_at: 2000 })]);
  // A cursor needn't name a stored event. At 2 seconds y has the smaller id and counts as shown,
  // which leaves x.
  const signal = { time: 2, id: `signal:${'0'.repeat(32)}` };
  expect((await page(plain, { cursor: signal })).rows.map(({ id }) => id)).toEqual([eventId('x')]);
});

test('filters look at every event, and take the text as it is', async () => {
  const sent = agentTarget({ id: 'n', target_kind: 'notification', target_type: 'lark', status: 'sent' });
  const statePath = storeWith([
    eventRecord('one', { created_at: 1000, title: '100% ÄRGER', text: 'say "hi"' }),
    eventRecord('two', { created_at: 2000, title: '100 ärger', targets: [agentTarget(), sent] }),
    eventRecord('three', { created_at: 0, received_at: 3000, repo: 'other/x_y' }),
  ]);
  // Target and status may be met by different targets, as in event two. The text is searched as
  // JSON, where quotes are escaped, so only the form with backslashes finds them.
  const cases: [Partial<EventPageQuery>, string[]][] = [
    [{}, ['three', 'two', 'one']],
    [{ fromMs: 1000, untilMs: 3000 }, ['two', 'one']],
    [{ platform: 'gitlab' }, []],
    [{ target: 'lark', status: 'pending' }, ['two']],
    [{ q: 'Ärger' }, ['two', 'one']],
    [{ q: '0%' }, ['one']],
    [{ q: 'X_Y' }, ['three']],
    [{ q: 'x%y' }, []],
    [{ q: '"hi"' }, []],
    [{ q: '\\"hi\\"', platform: 'github' }, ['one']],
  ];
  for (const [query, names] of cases) {
    const { rows, total } = await page(statePath, query);
    expect([query, rows.map((row) => row.source_event_id)]).toEqual([query, names]);
    expect(total).toBe(names.length);
    expect(await page(statePath, { ...query, limit: 1 })).toMatchObject({ total, more: total > 1 });
  }
});
