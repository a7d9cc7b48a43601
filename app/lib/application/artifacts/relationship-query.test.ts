/*
 * Runs the relationship query against real storage in a temporary folder. Tests write commits to a
 * journal, let ingestion take them in, and then look at the list or the timeline that the query
 * answers with. `beforeEach` replaces the shared owner, query, ingestion and commit counter, so no
 * timeline held in memory passes from one test to the next. Some tests wrap the repository's
 * `read` to count the looks at storage or to make its revision move.
 */
import { beforeEach, expect, test } from 'vitest';
import { saveBindings, testBinding } from '../../../../test/support/store/bindings.js';
import { relationsRepository, startIngestion } from '../../../../test/support/store/ingestion.js';
import { partition, receivedTask, writeCommit } from '../../../../test/support/store/journal.js';
import { device } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { RelationshipDetail, RelationshipList } from '../../contracts/artifacts/relationship-views.js';
import { conversation } from '../../domain/artifacts/relationship-projection.js';
import { relationshipTimeline } from '../../domain/artifacts/relationship-timeline.js';
import { beginArtifactDeletion } from '../../repositories/artifacts/artifact-store.js';
import { eventsRepository } from '../../repositories/events/events-sqlite.js';
import { clearStoredHistory } from '../../repositories/storage/clear-history.js';
import { createRelationshipQuery } from './relationship-query.js';

type Input = Parameters<typeof query.queryRelationships>[1];

// Two artifacts of one conversation, and one of another.
const bindings = [testBinding(0), { ...testBinding(1), session_id: 'session-0' }, testBinding(2)];
/**
 * The second binding shares the first one's session and so gives the same conversation id; it is
 * skipped.
 */
const [first, , other] = bindings.map((binding) => conversation(binding).id);

let owner: { statePath: string; device: string };
let query: ReturnType<typeof createRelationshipQuery>;
let ingest: ReturnType<typeof startIngestion>;
/**
 * Number of the latest commit, raised by `receive` before each write.
 */
let commits: number;

beforeEach(async () => {
  owner = { statePath: `${temporaryFolder()}/bridge.json.state`, device };
  query = createRelationshipQuery(relationsRepository);
  ingest = startIngestion();
  commits = 0;
  await capture();
  saveBindings(owner.statePath, bindings);
});

const capture = () => ingest({ ...owner, partition });
const list = (input: Input = {}) => query.queryRelationships(owner, input) as Promise<RelationshipList>;
/**
 * `first` is only a default: the input is spread after it, so a test can name another
 * conversation.
 */
const detail = (input: Input = {}) =>
  query.queryRelationships(owner, { conversation_id: first, ...input }) as Promise<RelationshipDetail>;

const comment = (body: string) => JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body });

async function receive(task: string, binding = bindings[0]!, result?: object, body = `Comment of ${task}`) {
  // The counter also moves the time on by a millisecond per commit, so commits written within the
  // same millisecond still get rising times.
  const at = Date.now() + ++commits;
  const record = receivedTask(task, { binding, result, payload: { message: comment(body) } });
  writeCommit(owner.statePath, commits, record, { observed_at: at });
  // Ingestion has run when `receive` resolves, so a test can query right after it. Calling it
  // again with the same task and a result reports what became of that task.
  await capture();
}

test('conversations are listed with their latest news first', async () => {
  await receive('a');
  await receive('b', bindings[2]);
  const { items, ...answer } = await list();
  expect(items.map(({ id }) => id).sort()).toEqual([first, other].sort());
  // Three relationships, but two conversations: the first two bindings belong together.
  expect(answer).toMatchObject({ total: 2, relationship_total: 3, next: null, import_report: { imported: 0 } });
  expect(items.find(({ id }) => id === first)).toMatchObject({
    relationship_count: 2,
    artifacts: [{ title: 'Plan 0' }, { title: 'Plan 1' }],
    providers: ['github'],
    runtime: 'openclaw',
    activity_status: expect.any(String),
  });
  const compact = await list({ compact: true, limit: 1 });
  // One of two conversations fits on the page, so the next page starts at offset 1.
  expect(compact).toMatchObject({ next: 1, agents: [] });
  expect(compact.items[0]).not.toHaveProperty('artifacts');
  // A later page is given out only together with the `observed_at` of the first. The same offset
  // without it is refused, as the next expectation shows.
  expect((await list({ offset: 1, snapshot_at: compact.observed_at })).items).toHaveLength(1);
  await expect(list({ offset: 1 })).rejects.toThrow('relationship_snapshot_expired');
});

test('a review alone brings its conversation into the list and opens it', async () => {
  await receive('a');
  saveBindings(owner.statePath, [bindings[2]!.origin.id]);
  await capture();
  // The second review names no conversation. It must be dropped quietly and not make the query
  // fail.
  const reviews = [{ id: 'r', conversation: { id: other! }, round: 1 }, { id: 'lost' }];
  const { items } = await list({ reviews });
  expect(items.find(({ id }) => id === other)).toMatchObject({
    updated_at: null,
    relationship_count: 0,
    summary: '网页走查',
    reviews: [{ id: 'r', round: 1 }],
  });
  expect(await detail({ conversation_id: other, reviews })).toMatchObject({ total: 0, entries: [], node_total: 0 });
  // The service has forgotten the round, and its conversation is still listed.
  const forgotten = [{ conversation: { id: other! } }];
  expect((await list({ reviews: forgotten })).items.map(({ id }) => id)).toContain(other);
  expect(await detail({ conversation_id: other, reviews: forgotten })).toMatchObject({ total: 0 });
  // Without a review nothing holds this conversation any more, so it can't be opened.
  await expect(detail({ conversation_id: other })).rejects.toThrow('relationship_not_found');
});

test('a timeline shows what became of the feedback, and keeps up with it', async () => {
  // The emoji takes two UTF-16 units, the 256th and the 257th. A cut at exactly 256 would split
  // it, so the compact text ends after 255 characters.
  await receive('a', bindings[0], undefined, `${'x'.repeat(255)}🙂 and more`);
  const before = await detail({ timeline_view: 'activity', compact: true });
  const feedback = (answer: RelationshipDetail) => answer.entries.find(({ kind }) => kind === 'feedback')!;
  expect(feedback(before)).toMatchObject({ title: 'PR 新评论', generated_title: true, outcomes: ['pending'] });
  expect(feedback(before).text).toBe('x'.repeat(255));
  expect(feedback(before)).not.toHaveProperty('event_items');

  // The result gives its time in seconds, and the history below shows it in milliseconds:
  // 1_900_000_000 becomes 1_900_000_000_000. The earlier step keeps its own status `pending` and
  // gets `done` as the current one.
  await receive('a', bindings[0], { action: 'ack', updated: 1_900_000_000 });
  const after = await detail({ timeline_view: 'activity' });
  expect(feedback(after)).toMatchObject({
    outcomes: ['done'],
    processing_history: [
      { status: 'pending', current_status: 'done' },
      { status: 'done', at: 1_900_000_000_000 },
    ],
    event_items: [{ generated_title: true }],
  });
  expect(after).toMatchObject({ total: 7, node_total: 3, relationship_count: 2 });
  // The result just taken in has changed the revision, so the snapshot of the first answer no
  // longer fits.
  await expect(detail({ snapshot_at: before.observed_at })).rejects.toThrow('relationship_snapshot_expired');
  // A process that starts anew finds the same as one that only followed the changes.
  await receive('b', bindings[1]);
  // Makes the long-lived query take up task b before its result arrives. It then has to follow a
  // change, whereas the new query below reads everything afresh.
  await detail();
  await receive('b', bindings[1], { action: 'fail', updated: 1_900_000_001 });
  expect(
    await createRelationshipQuery(relationsRepository).queryRelationships(owner, { conversation_id: first }),
  ).toEqual(await detail());
});

test('while something is saved at each moment, a timeline is still read once', async () => {
  await receive('a');
  let looks = 0;
  // Each read reports a later revision than the one before, by 0, 1 and then 2, as if something
  // were saved between any two looks. A query that waited for a quiet moment would never answer.
  const busy: typeof relationsRepository = {
    ...relationsRepository,
    read(...of) {
      const data = relationsRepository.read(...of);
      return { ...data, revision: data.revision + looks++ };
    },
  };
  const answer = await createRelationshipQuery(busy).queryRelationships(owner, { conversation_id: first });
  // One more than the true revision is the value of the second read. The answer thus carries the
  // revision its timeline was read at, although the third read already reports a newer one.
  expect(answer).toMatchObject({ total: (await detail()).total, observed_at: (await detail()).observed_at + 1 });
  expect(looks).toBe(3);
});

// 256 characters just fit and carry no mark; from 257 on the text is cut to 256 and marked.
test.each([
  [256, undefined],
  [257, true],
])('of a text of %i characters a compact timeline tells whether it goes on', async (length, text_continues) => {
  await receive('a', bindings[0], undefined, 'x'.repeat(length));
  const { entries } = await detail({ compact: true });
  const { text, ...feedback } = entries.find(({ kind }) => kind === 'feedback')!;
  expect([text!.length, feedback.text_continues]).toEqual([256, text_continues]);
});

test('a timeline that was open goes on after a clearing that was cut off', async () => {
  let looks = 0;
  const patient: typeof relationsRepository = {
    ...relationsRepository,
    read(...of) {
      // Without an end this would hold up the test's own time limit too.
      if (++looks > 20) throw new Error('It asks for ever.');
      return relationsRepository.read(...of);
    },
  };
  // Replaces the shared query, because `detail` reads that variable. The next `beforeEach` sets it
  // anew.
  query = createRelationshipQuery(patient);
  await receive('a');
  // The timeline has to be in memory before the clearing, or there would be nothing outdated to
  // recover from.
  expect((await detail()).total).toBeGreaterThan(1);
  const cutOff = clearStoredHistory(owner.statePath, device, {
    onProgress({ phase }) {
      // Throwing from the progress callback stops the clearing after the events are gone, but
      // before it has finished.
      if (phase === 'events_cleared') throw new Error('cut off');
    },
  });
  await expect(cutOff).rejects.toThrow('cut off');
  expect((await detail()).entries.map(({ kind }) => kind)).not.toContain('feedback');
});

test('pages join to the whole timeline, and only name what they show', async () => {
  for (const task of ['a', 'b', 'c']) await receive(task, bindings[1]);
  const whole = await detail();
  const joined: RelationshipDetail['entries'] = [];
  // Follows `next` until it is null. The snapshot of the whole answer goes with each page, so all
  // of them describe the same state.
  for (let offset: number | null = 0; offset !== null;) {
    const page = await detail({ offset, limit: 3, compact: true, snapshot_at: whole.observed_at });
    joined.push(...page.entries);
    const shown = new Set(page.entries.map(({ relationship_id }) => relationship_id));
    // A compact page lists just the relationships that its own entries belong to.
    expect(new Set(page.relationships.map(({ id }) => id))).toEqual(shown);
    offset = page.next;
  }
  expect(joined.map(({ id }) => id)).toEqual(whole.entries.map(({ id }) => id));
  // Grouping the joined entries again must give the same nodes as grouping the whole. A node that
  // lost entries between two pages would show up here.
  const ids = relationshipTimeline(joined).map(({ id }) => id);
  expect([ids.length, ids]).toEqual([whole.node_total, relationshipTimeline(whole.entries).map(({ id }) => id)]);
});

test('filters decide whether a conversation is found, not what it shows', async () => {
  await receive('a');
  const today = new Date().toISOString().slice(0, 10);
  // Only the title of the second artifact contains `PLAN 1`, and in other case, yet both
  // relationships come back: one match opens the whole conversation.
  expect((await detail({ q: 'PLAN 1', provider: 'github', from: today })).relationships).toHaveLength(2);
  for (const filter of [{ q: 'nothing' }, { provider: 'gitlab' }, { runtime: 'codex' }, { to: '2020-01-01' }]) {
    await expect(detail(filter)).rejects.toThrow('relationship_not_found');
  }
});

test('what was deleted is gone at once, before anything is cleaned up', async () => {
  await receive('a');
  await receive('b', bindings[1]);
  expect((await detail()).total).toBe(8);
  // Deletion is only begun: no purge and no further ingestion follow. The total falls from 8 to 4
  // because the query itself leaves out what is being deleted.
  beginArtifactDeletion(owner.statePath, device, bindings[1]!.origin.id);
  expect(await detail()).toMatchObject({ total: 4, relationship_count: 1 });
});

// Values just beyond a limit, such as 51 and 301 characters, and values of the wrong form. The id
// has the right length but capital letters. The casts let through what the types would forbid.
test.each<NonNullable<Input>>([
  { limit: 0 },
  { limit: 51 },
  { offset: -1 },
  { offset: 0.5 },
  { q: 'x'.repeat(301) },
  { from: 'soon' },
  { conversation_id: 'A'.repeat(64) },
  { timeline_view: 'some' as 'all' },
  { compact: 1 as unknown as boolean },
])('%j is no query', async (input) => {
  await expect(query.queryRelationships(owner, input)).rejects.toThrow('invalid_relationship_request');
});

test('an event leads to its place in the timeline', async () => {
  // The task id is 32 hex digits, so that it can also be looked up as a saved signal. Event id and
  // signal id must then lead to the same entry, while a signal nobody received gives null.
  await receive('f'.repeat(32));
  const [event] = eventsRepository.all(owner.statePath, device);
  const place = { conversation_id: first, entry_id: `event:${bindings[0]!.origin.id}:${event!.id}` };
  expect(query.lookupEventTimeline(owner, event!.id)).toEqual(place);
  expect(query.lookupEventTimeline(owner, `signal:${'f'.repeat(32)}`)).toEqual(place);
  expect(query.lookupEventTimeline(owner, `signal:${'e'.repeat(32)}`)).toBeNull();
});
