import { expect, test } from 'vitest';
import { buildEventPage, pageSize, type EventRow, type PageStart, type Stream } from './event-pages.js';

/** The same numbers in each run. */
function numbers(seed: number) {
  return (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
}

const timeOf = (row: EventRow) => row.created_at ?? row.received_at!;
const newestFirst = (a: EventRow, b: EventRow) => timeOf(b) - timeOf(a) || (a.id < b.id ? -1 : 1);

/** A service whose cursor names the last row that it gave, so new rows above don't move it. */
function stream(rows: EventRow[], limit: number): Stream {
  return {
    canRenew: () => true,
    async read(cursor) {
      const after = cursor && (JSON.parse(cursor) as EventRow);
      const rest = rows.toSorted(newestFirst).filter((row) => !after || newestFirst(after, row) < 0);
      const items = rest.slice(0, limit);
      return { items, total: rows.length, next: rest.length > limit ? JSON.stringify(items.at(-1)) : null };
    },
  };
}

test('paging to the end shows every row once and in order, whatever arrives meanwhile', async () => {
  for (let seed = 1; seed <= 1000; seed += 1) {
    const random = numbers(seed);
    const rows = (name: string) =>
      Array.from({ length: random(70) }, (_, index): EventRow => {
        const time = 1000 + random(40);
        // Not every platform tells when a comment was written.
        return {
          id: `${name}${index}`,
          ...(random(3) ? { created_at: time } : { created_at: null, received_at: time }),
        };
      });
    const [local, feedback] = [rows('local'), rows('feedback')];
    const streams = [stream(local, 20), stream(feedback, 1 + random(20))] as const;
    const expected = [...local, ...feedback].sort((a, b) => timeOf(b) - timeOf(a));

    const shown: EventRow[] = [];
    let start: PageStart | null = null;
    do {
      const renew = random(2) === 1;
      const page = await buildEventPage(start, ...streams, renew);
      expect(page.rows.length === pageSize || page.next === null).toBe(true);
      // Building it again changes nothing.
      expect((await buildEventPage(start, ...streams, true)).rows).toEqual(page.rows);
      shown.push(...page.rows);
      start = page.next;
      const [target, name] = random(2) ? [local, 'new'] : [feedback, 'fresh'];
      target.push({ id: `${name}${shown.length}`, created_at: 2000 + shown.length });
    } while (start);

    const ids = shown.map(({ id }) => id);
    expect([seed, new Set(ids).size, ids.toSorted()]).toEqual([
      seed,
      ids.length,
      expected.map(({ id }) => id).toSorted(),
    ]);
    expect(shown.map(timeOf)).toEqual(expected.map(timeOf));
  }
});

test('feedback that came late stands among the rows that are older than the page above', async () => {
  const local = Array.from({ length: 30 }, (_, index) => ({ id: `l${index}`, created_at: 100 - index }));
  const silent: Stream = { canRenew: () => true, read: async () => ({ items: [], total: 0, unavailable: true }) };
  const first = await buildEventPage(null, stream(local, 20), silent);
  expect([first.feedbackUnavailable, first.rows.length]).toEqual([true, 20]);
  const feedback = [
    { id: 'f1', created_at: 95 },
    { id: 'f2', created_at: 75 },
  ];
  const second = await buildEventPage(first.next, stream(local, 20), stream(feedback, 20), true);
  expect(second.rows.map(({ id }) => id).slice(4, 8)).toEqual(['l24', 'l25', 'f2', 'l26']);
  expect(second.feedbackUnavailable).toBe(false);
});

test('an event of this computer stands above feedback of the same second', async () => {
  const page = await buildEventPage(
    null,
    stream([{ id: 'local', created_at: 5 }], 20),
    stream([{ id: 'feedback', created_at: 5 }], 20),
  );
  expect(page.rows.map(({ id }) => id)).toEqual(['local', 'feedback']);
});

test('a service that sends the same page for ever does not hold up the window', async () => {
  const items = [{ id: 'f1', created_at: 9 }];
  const stuck: Stream = { canRenew: () => true, read: async () => ({ items, total: 1, next: 'same' }) };
  const page = await buildEventPage(null, stream([], 20), stuck);
  expect([page.rows.length, page.next]).toEqual([2, null]);
});
