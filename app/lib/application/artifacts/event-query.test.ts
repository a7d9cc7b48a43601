/*
 * Runs `queryEventsEndpoint` against stores in a temporary folder. Events go into the state and
 * captured signals into a database of their own; the tests then check how the two join into one
 * list, how that list is filtered and paged, and how a single entry is found. Queries go in as
 * endpoint paths, so parsing is covered as well.
 */
import { beforeEach, expect, test } from 'vitest';
import { githubComment, hex, mail } from '../../../../test/support/signals.js';
import { testBinding } from '../../../../test/support/store/bindings.js';
import { device, eventId, eventRecord } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { EventDetail, EventList } from '../../contracts/artifacts/event-views.js';
import { replaceArtifactBinding, saveArtifactBinding } from '../../repositories/artifacts/artifact-store.js';
import { eventsRepository } from '../../repositories/events/events-sqlite.js';
import { captureCollaborationSignals, captureGithubSignals } from '../../repositories/reception/signal-inbox.js';
import { queryEventsEndpoint } from './event-query.js';

let statePath: string;
let signals: string;
// Each test gets a new folder, which is why the totals below can be exact.
beforeEach(() => {
  const folder = temporaryFolder();
  [statePath, signals] = [`${folder}/bridge.json.state`, `${folder}/signals.sqlite`];
});

const save = (name: string, changes: Parameters<typeof eventRecord>[1] = {}) =>
  eventsRepository.save(statePath, device, eventRecord(name, changes));
const ask = (endpoint: string, asker = device) =>
  queryEventsEndpoint(statePath, asker, `/api/v1/events${endpoint}`, signals);
/**
 * Saved signals are included by default; since `query` is spread last, a test can turn them off
 * with `include_saved: '0'`.
 */
const list = (query: Record<string, string> = {}, asker = device) =>
  ask(`?${new URLSearchParams({ include_saved: '1', ...query }).toString()}`, asker) as Promise<EventList>;
const read = (id: string) => ask(`/${encodeURIComponent(id)}`) as Promise<EventDetail>;

test('pages of events and saved signals join to the whole list', async () => {
  // Signals 1 to 6 came in seconds 1001 to 1006; two events share a second with one.
  captureGithubSignals(
    signals,
    [1, 2, 3, 4].map((id) => githubComment(id)),
  );
  captureCollaborationSignals(signals, [mail(5), mail(6)]);
  // In milliseconds, while the list gives seconds: `a` and `b` fall on 1003, together with signal
  // 3.
  for (const [name, at] of Object.entries({ a: 1_003_000, b: 1_003_000, c: 1_003_500, d: 1_000_000 })) {
    save(name, { created_at: at });
  }
  // Without a creation time `e` is placed by its receipt, at 1006.5. Its alias is signal 4, which
  // therefore isn't listed a second time: 5 events and 5 of the 6 signals make 10.
  save('e', { created_at: null, received_at: 1_006_500, aliases: [hex(4)] });

  const whole = await list();
  expect(whole).toMatchObject({ total: 10, next: null, local: true });
  const times = whole.items.map(({ created_at }) => created_at ?? 1006.5);
  expect(times).toEqual([1006.5, 1006, 1005, 1003.5, 1003, 1003, 1003, 1002, 1001, 1000]);
  // Of the three entries at 1003 the two events come first and the signal last.
  expect(whole.items[6]!.id).toBe(`signal:${hex(3)}`);

  const joined: string[] = [];
  // An empty cursor asks for the first page. With three to a page, the second ends after the two
  // events at 1003 and the third begins with the signal of that same second, so a cursor that held
  // only the time would lose or repeat entries.
  for (let cursor: string | null = ''; cursor !== null;) {
    const page = await list({ limit: '3', cursor });
    joined.push(...page.items.map(({ id }) => id));
    expect(page.total).toBe(10);
    cursor = page.next;
  }
  expect(joined).toEqual(whole.items.map(({ id }) => id));
  // Only the 5 events are left: `true` doesn't switch the signals on as `1` does.
  expect(await ask('?include_saved=true')).toMatchObject({ total: 5 });
});

test('a comment whose link was lost says so until the artifact is linked again', async () => {
  const former = { ...testBinding(1), device_id: 'former' };
  saveArtifactBinding(statePath, former);
  const { id } = former.origin;
  // Only the second comment names the binding it was lost with. It is the newer one and so comes
  // first in the list.
  captureGithubSignals(signals, [githubComment(1), githubComment(2, { former_binding_id: id })]);
  const failed = [{ status: 'failed', last_error: 'artifact_local_binding_missing' }];
  const [lost, before] = (await list()).items;
  expect([lost, before]).toMatchObject([{ targets: failed }, { targets: [] }]);
  expect((await read(lost!.id)).targets).toMatchObject(failed);
  // The failure isn't stored as an event's target here, yet both filters have to find it.
  for (const [name, value] of Object.entries({ status: 'failed', target: 'openclaw' })) {
    expect(await list({ [name]: value })).toMatchObject({ total: 1, items: [{ id: lost!.id }] });
  }

  // The same artifact gets a binding with another id. The signal itself stays unchanged, but its
  // failure is gone from the entry and from the filter.
  replaceArtifactBinding(statePath, { ...testBinding(1), origin: { ...former.origin, id: hex(9) } }, former);
  expect((await read(lost!.id)).targets).toEqual([]);
  expect(await list({ status: 'failed' })).toMatchObject({ total: 0 });
});

test('a cursor fits only the list it came from', async () => {
  for (const name of ['a', 'b']) save(name);
  // Two events at one to a page, so there is a next page and the cursor isn't null.
  const cursor = (await list({ limit: '1' })).next!;
  const expired = 'status_cursor_expired';
  // Another page size, filter, choice of signals or device each makes the cursor invalid, and so
  // does one that no list gave out.
  await expect(list({ limit: '2', cursor })).rejects.toThrow(expired);
  await expect(list({ limit: '1', q: 'a', cursor })).rejects.toThrow(expired);
  await expect(list({ limit: '1', include_saved: '0', cursor })).rejects.toThrow(expired);
  await expect(list({ limit: '1', cursor }, 'another')).rejects.toThrow(expired);
  await expect(list({ cursor: 'bnVsbA' })).rejects.toThrow(expired);
});

// A day given as `to` counts up to its last second in UTC; midnight of the next day is outside.
test('the last day is included', async () => {
  save('in', { created_at: Date.parse('2026-03-01T23:59:59Z') });
  save('out', { created_at: Date.parse('2026-03-02T00:00:00Z') });
  expect((await list({ from: '2026-03-01', to: '2026-03-01' })).items).toMatchObject([{ id: eventId('in') }]);
});

// Limits on either side of the range, a fraction, a date that can't be read, an escape sequence
// cut short, and a path that merely begins like the endpoint.
test.each(['?limit=0', '?limit=51', '?limit=2.5', '?from=soon', '/%E0%A4%A', 'x'])(
  '%s is no query',
  async (endpoint) => {
    await expect(ask(endpoint)).rejects.toThrow('invalid_status_query');
  },
);

test('one event is found by its id, by an alias and as the signal it was', async () => {
  const batch = { batch_id: 'b1', event_items: [{ title: 'PR 已创建', kind: 'pull_request', action: 'opened' }] };
  const [target] = eventRecord('a').targets;
  // The alias makes signal 1 part of this event. `a` and `b` share batch `b1` with one item each,
  // hence the two equal items expected below.
  save('a', { aliases: [hex(1)], ...batch, targets: [{ ...target!, batch_id: 'b1' }] });
  save('b', { ...batch, targets: [{ ...target!, batch_id: 'b1' }] });
  captureGithubSignals(signals, [githubComment(1), githubComment(2)]);

  const item = { title: 'PR 已创建', generated_title: true };
  expect(await read(eventId('a'))).toMatchObject({ event: { id: eventId('a'), batch_items: [item, item] } });
  expect((await read(hex(1))).event.id).toBe(eventId('a'));
  // The signal's id leads to the event that took it over, no longer marked as a saved signal.
  // Signal 2 has no such event and is shown as itself, without targets.
  expect((await read(`signal:${hex(1)}`)).event).toMatchObject({ id: eventId('a'), saved_signal: false });
  expect(await read(`signal:${hex(2)}`)).toMatchObject({ event: { saved_signal: true }, targets: [] });
  // A signal that was never captured, a malformed signal id and an unknown event id all end in the
  // same error.
  for (const id of [`signal:${hex(3)}`, 'signal:x', 'gone']) await expect(read(id)).rejects.toThrow('event_not_found');
});
