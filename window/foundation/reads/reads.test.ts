/*
 * Checks how feedback is ordered and merged, how reads are joined, cached and timed out, and how
 * the order of platforms is kept. The pure functions get hand-written records, while the cache and
 * the connection state get an in-memory reader, clock or storage, so a test can decide when an
 * answer comes and how old it is. The long collaboration test is one sequence: its steps share the
 * cache, the clock and the pending answers, and the reader's call count carries over from step to
 * step.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createWindowState } from '../state.js';
import { createCollaborationCache } from './collaboration-cache.js';
import { createConnectionState } from './connection-state.js';
import { mergeRecentFeedback, sortRecent, type RecentItem } from './feedback-order.js';
import { withReadDeadline } from './read-deadline.js';

// Runs after a failed test too, so fake timers can't leak into the next one.
afterEach(() => vi.useRealTimers());

const ids = (items: { id?: unknown }[]) => items.map(({ id }) => id);

test('sorts feedback by time, however the time is written, and shows each item once', () => {
  const items = [
    { id: 'b', created_at: 1_772_707_320 },
    { id: 'a', created_at: 1_772_707_320_000 },
    { id: 'newest', updated_at: '2026-03-05T10:42:01Z' },
    { id: 'b', created_at: 1 },
    { id: 'undated' },
    { id: 'wrong', created_at: 'soon' },
    { id: 'old', created_at: 5 },
    { id: 'received', received_at: 4, updated_at: 9 },
  ];
  // 1_772_707_320 in seconds and 1_772_707_320_000 in milliseconds are the same instant, so `a`
  // stands before `b` although it came later in the input; `newest` is one second after both.
  // `received` counts as 4, not 9, which puts it below `old` with 5. The second `b` and the two
  // items without a usable time drop out.
  expect(ids(sortRecent(items as RecentItem[]))).toEqual(['newest', 'a', 'b', 'old', 'received']);
});

test('a merge keeps the richer text and the earlier time', () => {
  // The detailed side keeps its title, but the time is min(100, 50) = 50, and fields that only one
  // side has survive.
  const known = { id: 'one', title: 'Known', detailed: true, created_at: 100, repo: 'a/b' };
  const [detailed] = mergeRecentFeedback(
    [known],
    [{ id: 'one', title: 'Preview', created_at: 50, object: { title: 'PR' } }],
  );
  expect(detailed).toMatchObject({
    title: 'Known',
    detailed: true,
    created_at: 50,
    repo: 'a/b',
    object: { title: 'PR' },
  });

  // The same rule the other way round: the detailed newcomer brings the title, yet its later time
  // of 200 doesn't replace 100.
  const plain = { id: 'one', title: 'Plain', created_at: 100 };
  expect(
    mergeRecentFeedback([plain], [{ id: 'one', title: 'Detailed', detailed: true, created_at: 200 }])[0],
  ).toMatchObject({
    title: 'Detailed',
    created_at: 100,
  });
  // Neither side is detailed here, so this title alone makes the known row give way.
  expect(mergeRecentFeedback([{ ...plain, title: '外部事件' }], [{ id: 'one', title: 'Named' }])[0]!.title).toBe(
    'Named',
  );
});

test('a collaboration read is kept, joined, repeated when invalidated and left when nobody looks', async () => {
  let time = 1_000_000;
  let visible = true;
  const answers: ((value: unknown) => void)[] = [];
  const reader = vi.fn(() => new Promise((answer) => answers.push(answer)));
  const cache = createCollaborationCache(reader, () => time);
  const input = { action: 'recent' as const, authorization_revision: 1 };
  const read = (force = false) => cache.read(input, () => visible, force);
  // Settles the oldest pending read. The reader must have been called already, as `answers` is
  // empty before that.
  const answer = async (name: string) => {
    answers.shift()!({ items: [{ id: name }] });
    await Promise.resolve();
  };

  // Both callers share one reader call. The invalidation during it discards `stale`, so both get
  // the answer of the second pass.
  const both = [read(), read(true)];
  cache.invalidate();
  await answer('stale');
  await vi.waitFor(() => expect(reader).toHaveBeenCalledTimes(2));
  await answer('fresh');
  for (const page of await Promise.all(both)) expect(ids(page!.items)).toEqual(['fresh']);
  await read();
  expect(reader).toHaveBeenCalledTimes(2);

  // Five minutes on, the page is due by both measures, but a hidden view gets the kept page
  // without a call, even when forced.
  time += 300_000;
  expect([cache.due(input), cache.fallbackDue(input)]).toEqual([true, true]);
  visible = false;
  expect(ids((await read(true))!.items)).toEqual(['fresh']);
  expect(reader).toHaveBeenCalledTimes(2);

  visible = true;
  // Hidden and invalidated during the read: the answer is still delivered, but no further pass
  // follows, so the count stops at 3.
  const hidden = read();
  visible = false;
  cache.invalidate();
  await answer('last');
  expect(ids((await hidden)!.items)).toEqual(['last']);
  expect(reader).toHaveBeenCalledTimes(3);

  visible = true;
  const broken = read(true);
  // An answer without a page rejects the read. The clock hasn't moved since `last` came, and the
  // failure doesn't make the fallback due.
  answers.shift()!({ error: 'not_found' });
  await expect(broken).rejects.toThrow('invalid_service_response');
  expect(cache.fallbackDue(input)).toBe(false);
});

test('the cache forgets the oldest of more than 64 requests', async () => {
  const cache = createCollaborationCache(async () => ({ items: [] }), Date.now);
  // Cursors 0 to 64 make 65 distinct requests. Each read is awaited, so cursor 0 is certain to be
  // the oldest.
  for (let page = 0; page < 65; page++) await cache.read({ action: 'events', cursor: `${page}` }, () => true);
  expect(cache.peek({ action: 'events', cursor: '0' })).toBeUndefined();
  expect(cache.peek({ action: 'events', cursor: '1' })).toBeDefined();
});

test('platforms keep the order in which they became ready, for each account', () => {
  const state = createWindowState();
  const stored = new Map([['tavirn:integration-order:one', '["notion","github","browser","notion"]']]);
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  const api = {} as never;
  const connections = createConnectionState({
    state,
    api,
    storage,
    generation: () => 1,
    errorText: String,
    now: Date.now,
  });
  const catalogue = [{ id: 'browser', builtIn: true }, { id: 'github' }, { id: 'gitlab' }, { id: 'notion' }];

  // Without a connection or a snapshot the stored order is taken over, minus the repeated `notion`
  // and the built-in `browser`.
  state.status = { accountScope: 'one' };
  connections.observeConnectionOrder(catalogue, []);
  expect(state.connectedPlatformOrder).toEqual(['notion', 'github']);

  // Now the connections count: `notion` is reported as disconnected and leaves, `gitlab` joins at
  // the end, and `github`, of which nothing is said, keeps its place.
  state.status = { accountScope: 'one', connected: true };
  state.snapshot = {};
  connections.observeConnectionOrder(catalogue, [
    { id: 'notion', connected: false },
    { id: 'gitlab', connected: true, ready: true },
  ]);
  expect(stored.get('tavirn:integration-order:one')).toBe('["github","gitlab"]');

  state.status = { accountScope: 'two', connected: true };
  connections.observeConnectionOrder(catalogue, []);
  expect(state.connectedPlatformOrder).toEqual([]);
});

test('a read that takes too long fails, one that is too late is never begun', async () => {
  vi.useFakeTimers();
  const slow = withReadDeadline(performance.now() + 1000, () => new Promise(() => {}));
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when the timer fires.
  const failed = expect(slow).rejects.toThrow('event_read_timeout');
  await vi.advanceTimersByTimeAsync(1000);
  await failed;
  const read = vi.fn();
  await expect(withReadDeadline(performance.now(), read)).rejects.toThrow('event_read_timeout');
  expect(read).not.toHaveBeenCalled();
  expect(await withReadDeadline(performance.now() + 1000, async () => 'answer')).toBe('answer');
  // The read that won the race must have cleared its timer as well.
  expect(vi.getTimerCount()).toBe(0);
});
