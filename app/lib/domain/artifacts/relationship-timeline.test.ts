/*
 * Checks the timeline functions with small hand-built entries: first how they sort, then how they
 * group into nodes, then how those nodes are filtered, cut into pages and handed out, and last
 * which entry an event link picks. The helpers build entries that share one event unless told
 * otherwise, so grouping has a chance to join them. Most checks compare ids alone, because ids
 * show both membership and order.
 */
import { expect, test } from 'vitest';
import { timelineEntry } from '../../../../test/support/store/records.js';
import type { TimelineEntry } from '../../contracts/artifacts/relationship-views.js';
import { relationshipTimeline, relationshipTimestamp, timelineOrder } from './relationship-timeline.js';
import { activityNodes, cutPage, eventTimelineLink, timelinePage, type PageQuery } from './timeline-pages.js';

/**
 * Later spreads win, so `more` replaces any default. An explicit `event_id: undefined` in it takes
 * the event away, which a left-out key would not do.
 */
const entry = (id: string, kind: TimelineEntry['kind'], more: Partial<TimelineEntry> = {}): TimelineEntry => ({
  ...timelineEntry(),
  id,
  kind,
  event_id: 'event',
  ...more,
});
const association = () => entry('association', 'association', { event_id: undefined });
const feedback = (id = 'feedback', more: Partial<TimelineEntry> = {}) => entry(id, 'feedback', more);

/** Deliveries of one task, seen one after the other. */
const deliveries = (...states: Partial<TimelineEntry>[]) =>
  states.map((state, index) => {
    const at = 2000 + index;
    // Observation ids and times differ from one delivery to the next, so two of them can share a
    // node only as a run of one task, not as one fact recorded twice. `caused_by` names the
    // default id of `feedback()`.
    const own = { occurred_at: at, observed_at: at, observation_id: `o${index}`, caused_by: ['feedback'] };
    return entry(`d${index}`, 'delivery', { source: { module: 'history', id: 'task' }, ...own, ...state });
  });

const idsOf = (nodes: { entries: { id: string }[] }[]) =>
  nodes.map(({ entries }) => entries.map(({ id }) => id).join());

test('entries are ordered by what is known of their time', () => {
  const entries = [
    entry('b', 'verified', { occurred_at: null, observed_at: null }),
    entry('late', 'verified', { occurred_at: null, received_at: 900 }),
    entry('a2', 'verified', { occurred_at: 500, source_sequence: 2 }),
    entry('B', 'verified', { occurred_at: 500, source_sequence: 1 }),
    entry('a', 'verified', { occurred_at: 500, source_sequence: 1 }),
  ];
  // The known times are 500 for three entries, 900 for 'late' and none for 'b'. Among the three,
  // `source_sequence` puts 'a2' last, and 'a' and 'B' are left to the id comparison.
  expect(entries.sort(timelineOrder).map(({ id }) => id)).toEqual(['a', 'B', 'a2', 'late', 'b']);
  // `sort` worked in place, so index 3 is now 'late' and index 4 is 'b', not the positions they
  // were written in.
  expect(relationshipTimestamp(entries[3]!)).toEqual({ at: 900, kind: 'received' });
  expect(relationshipTimestamp(entries[4]!)).toEqual({ at: null, kind: 'unknown' });
});

const done = { status: 'done' };
const failed = { status: 'failed' };
// Each expected string holds the ids of one node, joined by commas. In the row with several tasks
// both calls of `deliveries` start at index 0, so 'd0' and 'x' share observation 'o0' and time
// 2000. They are separate runs by source, yet their fact keys are equal and they meet in one node.
test.each<[what: string, entries: TimelineEntry[], nodes: string[]]>([
  ['a state that stayed is one node', deliveries(done, done, failed), ['d0,d1', 'd2']],
  ['a state that came back is a new one', deliveries(done, failed, done), ['d0', 'd1', 'd2']],
  ['so is a recorded change', deliveries(done, { ...done, recorded_change: true }), ['d0', 'd1']],
  ['another attempt changes the state', deliveries(failed, { ...failed, attempts: 1 }), ['d0', 'd1']],
  ['other events never mix', deliveries(done, { ...done, event_id: 'other' }), ['d0', 'd1']],
  [
    'one observation of several tasks is one fact',
    [
      ...deliveries({ ...done, recorded_change: true }),
      ...deliveries({ ...done, id: 'x', source: { module: 'history', id: 'other task' }, recorded_change: true }),
    ],
    ['d0,x'],
  ],
  [
    'each association stands for itself',
    [association(), entry('v', 'verified', { event_id: undefined })],
    ['association', 'v'],
  ],
])('%s', (_what, entries, nodes) => {
  expect(idsOf(relationshipTimeline(entries))).toEqual(nodes);
});

test('a run without observations is named after its head', () => {
  // Without an observation id the key of a run is the id of its head. The second delivery has 'd0'
  // as head, so both land under 'd0'.
  const [first, second] = deliveries(done, done).map((each) => ({ ...each, observation_id: null }));
  expect(relationshipTimeline([first!, second!])).toMatchObject([{ id: 'd0', entries: [{}, {}] }]);
});

/**
 * Takes the whole path of a request: group, set processing aside, cut one page, hand it out.
 * `query` is spread last and so overrides the default first page of 30.
 */
function show(entries: TimelineEntry[], query: Partial<PageQuery> = {}, compact = false) {
  const nodes = relationshipTimeline(entries);
  return timelinePage(cutPage(nodes, activityNodes(nodes), { offset: 0, limit: 30, ...query }), compact);
}

const activity = { timeline_view: 'activity' } as const;

test('processing is shown at its feedback', () => {
  // Two different states give two nodes in the full view. For the outcome `current_status` goes
  // before `status`, so the later delivery counts as 'sent', not 'done'.
  const [delivery, later] = deliveries({ status: 'running' }, { status: 'done', current_status: 'sent' });
  // Both causes lead to the same feedback, so the reply still has exactly one owner.
  const reply = entry('r', 'reply', {
    status: 'confirmed',
    native_id: '77',
    caused_by: ['d0', 'd1'],
    occurred_at: 3000,
    observed_at: 3000,
  });
  const entries = [
    association(),
    entry('v', 'verified', { event_id: undefined }),
    feedback(),
    delivery!,
    later!,
    reply,
  ];
  expect(show(entries).node_total).toBe(6);

  const full = show(entries, activity);
  // The association and the feedback are left: both deliveries and the reply moved to the
  // feedback, and 'v' is of a quiet kind.
  expect(full).toMatchObject({ timeline_view: 'activity', node_total: 2 });
  expect(full.entries).toMatchObject([
    { id: 'association', timeline_node_id: 'association' },
    { id: 'feedback', outcomes: ['sent', 'confirmed'], processing_history: [{ id: 'd0' }, { id: 'd1', at: 2001 }, {}] },
  ]);
  const compact = show(entries, activity, true).entries[1]!;
  expect(compact.verified_replies).toEqual([{ id: 'r', at: 3000, native_id: '77' }]);
  expect(compact).not.toHaveProperty('processing_history');
  // Only "all" still has the hidden entry.
  expect(show(entries, { ...activity, entry_id: 'v' })).toMatchObject({ timeline_view: 'all', node_total: 6 });
  expect(() => show(entries, { ...activity, entry_id: 'gone' })).toThrow('relationship_entry_not_found');
});

test('what answers several feedbacks, or failed, stays visible', () => {
  // The first two deliveries find their own feedback and disappear into it. The third names a
  // cause that isn't among the entries, so it has no owner, and as 'failed' isn't a quiet status
  // it stays as 'd2'.
  const [first, second, broken] = deliveries(
    done,
    { ...done, event_id: 'e2', caused_by: ['f2'] },
    {
      ...failed,
      event_id: 'e3',
      caused_by: ['gone'],
    },
  );
  // Its causes belong to two different feedbacks, so it is attached to neither and shows as an
  // entry of its own.
  const reply = entry('r', 'reply', { status: 'confirmed', caused_by: ['d0', 'd1'], occurred_at: 3000 });
  const entries = [feedback(), feedback('f2', { event_id: 'e2' }), first!, second!, broken!, reply];
  expect(show(entries, activity).entries.map(({ id }) => id)).toEqual(['feedback', 'f2', 'd2', 'r']);
});

test('pages join to the whole, and group to the same nodes again', () => {
  // The events have to differ: the fact key of an entry with an event leaves out its id, so
  // feedbacks alike in all else would fall into one node.
  const entries = Array.from({ length: 65 }, (_, number) => feedback(`f${number}`, { event_id: `e${number}` }));
  expect(show(entries)).toMatchObject({ previous: null, next: 30 });
  expect(show(entries, { offset: 60 })).toMatchObject({ previous: 30, next: null });
  // Entry 'f45' has index 45, and 45 - 45 % 30 gives a page start of 30. The offset of 7 is
  // ignored.
  expect(show(entries, { entry_id: 'f45', offset: 7 }).entries[0]!.id).toBe('f30');
  // The handed-out entries carry `timeline_node_id`, and grouping them again goes by that id
  // alone.
  const pages = [0, 30, 60].flatMap((offset) => show(entries, { offset }).entries);
  expect(relationshipTimeline(pages).map(({ id }) => id)).toEqual(relationshipTimeline(entries).map(({ id }) => id));
});

test('an event leads to its feedback, if that is in one conversation', () => {
  // The feedback stands last on purpose: it has to win over the delivery before it, while the
  // reply names no event and can't match.
  const places = [entry('r', 'reply'), ...deliveries(done), feedback()];
  const elsewhere = feedback('f2', { conversation_id: 'other' });
  const link = (entries: TimelineEntry[], preferred?: string) =>
    eventTimelineLink(entries, 'event', preferred)?.entry_id;
  expect(link(places)).toBe('feedback');
  expect(link([...places, elsewhere])).toBeUndefined();
  expect(link([...places, elsewhere], 'f2')).toBe('f2');
  // A preferred id is looked up only among the entries that show the event, so preferring the
  // reply finds nothing instead of falling back to the feedback.
  expect(link(places, 'r')).toBeUndefined();
});
