/*
 * Tests how snapshots of relationships are merged into the stored relations, and how timelines,
 * exports and changes are read back. A test first saves events, each with a commit name that
 * yields an observation id, then a snapshot whose entries refer to them; a snapshot with an
 * unknown reference is refused as a whole. The revision serves as the measure throughout: it rises
 * when a save or a removal changed something and stays when nothing did. Bindings marked as
 * deleted come from a set that the tests replace midway.
 */
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  agentTarget,
  artifactRecord,
  bindingId,
  conversationRecord,
  device,
  eventId,
  eventRecord,
  relationshipRecord,
  timelineEntry,
} from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { RelationshipSnapshot } from '../../contracts/artifacts/relationship-snapshot.js';
import type { DeliveryTarget, TimelineFields } from '../../data-contracts/index.js';
import { compareIds } from '../../domain/events/id-order.js';
import { hash } from '../../domain/facts.js';
import { createPace } from '../../host/pace.js';
import { agentsRepository } from '../agents-sqlite.js';
import { addCurrentStatuses } from '../events/delivery-details.js';
import { eventsRepository } from '../events/events-sqlite.js';
import { clearStoredHistory, domainDB, migrateDomains, readDomain } from '../storage/index.js';
import { createRelationsRepository } from './relations-sqlite.js';
import { createTimelineDiagnostics } from './timeline-diagnostics-sqlite.js';
import { completeEntries, readTimeline } from './timeline-sqlite.js';

const otherBinding = 'e'.repeat(32);
const conversationId = conversationRecord().id;
/**
 * Must give the same id that the events repository derives from `source_commit_id`, or deliveries
 * would point to observations that don't exist.
 */
const observation = (name: string) => `observation:v2:${hash(name)}`;

let statePath: string;
let deleted: Set<string>;
/**
 * A function rather than the set itself: the repositories are created once, and this way they see
 * the set that a test assigns later.
 */
const bindings = { deletedBindingIDs: () => deleted };
const relations = createRelationsRepository(bindings);
const diagnostics = createTimelineDiagnostics(bindings);

beforeEach(() => {
  statePath = join(temporaryFolder(), 'bridge.json.state');
  deleted = new Set();
  // The relationship in a snapshot needs its conversation to be stored already, otherwise saving
  // fails with `domain_reference_missing`.
  const { agent_id: _agent, ...conversation } = conversationRecord();
  agentsRepository.saveConversations(statePath, device, [conversation]);
});

/**
 * Saving the same name again with another commit and a later `updated_at` adds a second
 * observation to the same event. `attempts` maps a target id to its number of attempts.
 */
function saveEvent(name: string, commit: string, target: Partial<DeliveryTarget> = {}, attempts = {}): void {
  const event = eventRecord(name, { observed_at: target.updated_at ?? 1000, targets: [agentTarget(target)] });
  eventsRepository.save(statePath, device, event, { source_commit_id: commit, attempts });
}

/**
 * Complete and valid by default, with one relationship and its artifact. `changes` comes last and
 * so replaces whole fields, also `entries`.
 */
function snapshot(entries: TimelineFields[] = [], changes: Partial<RelationshipSnapshot> = {}): RelationshipSnapshot {
  return {
    schema_version: 1,
    observed_at: 1,
    conversations: [],
    artifacts: [artifactRecord()],
    relationships: [relationshipRecord()],
    entries,
    obsoleteEntries: [],
    unmatched_events: 0,
    warnings: [],
    coverage: { state_history: 'observed_changes' },
    projection_revision: 1,
    ...changes,
  };
}

const feedback = (name: string, changes: Partial<TimelineFields> = {}) =>
  timelineEntry({
    id: `event:${bindingId}:${eventId(name)}`,
    kind: 'feedback',
    node_type: 'feedback',
    event_id: eventId(name),
    source: { module: 'history', id: 'task-1' },
    text: 'long',
    ...changes,
  });
/**
 * `name` chooses the event and `commit` the observation. Both must have been saved together by
 * `saveEvent`, otherwise the snapshot is refused.
 */
const delivery = (name: string, commit: string, changes: Partial<TimelineFields> = {}) =>
  feedback(name, {
    id: `delivery:${commit}`,
    kind: 'delivery',
    node_type: 'delivery',
    status: 'pending',
    observation_id: observation(commit),
    ...changes,
  });

const save = (...given: Parameters<typeof snapshot>) => relations.save(statePath, device, snapshot(...given));
const revision = () => relations.revision(statePath, device);
const read = () => relations.read(statePath, device, conversationId);
const entries = () => readDomain(statePath, 'relations', 'timeline_entries', device);
const entryIds = () => entries().map(({ id }) => id);

test('saving a snapshot again changes nothing, and leaving something out removes nothing', () => {
  saveEvent('one', 'a');
  save([timelineEntry(), feedback('one')]);
  expect(revision()).toBe(1);
  // A later `observed_at` alone is no change: the revision stays 1 and the stored entry keeps its
  // time of 1000.
  save([timelineEntry({ observed_at: 9000 }), feedback('one')]);
  save([], { relationships: [], artifacts: [] });
  expect(revision()).toBe(1);
  expect(read()).toMatchObject({ relationships: [{ id: bindingId }], artifacts: [{ title: 'Plan' }] });
  expect(entries().find(({ kind }) => kind === 'association')!.observed_at).toBe(1000);

  // The warning makes revision 2. The next save brings no warnings but another projection
  // revision, which makes 3: warnings are replaced by those of the latest snapshot, not collected.
  save([], { warnings: ['reply_evidence_unavailable'] });
  save([], { projection_revision: 7 });
  expect(read()).toMatchObject({ revision: 3, warnings: [], projection_revision: 7 });
  expect(entries()).toHaveLength(2);
  // Has no expectation of its own: migrating a state that is already in use must simply not throw.
  migrateDomains(statePath);
});

// In the third case the observation exists but belongs to event two. In the fourth the
// relationship is a deleted one, which would not be written anyway, yet its reference to a
// conversation is still checked.
test.each<[string, () => RelationshipSnapshot, string]>([
  ['an unknown event', () => snapshot([feedback('none')]), 'domain_reference_missing'],
  ['an unknown observation', () => snapshot([delivery('one', 'none')]), 'domain_reference_missing'],
  ['an observation of another event', () => snapshot([delivery('one', 'b')]), 'domain_reference_missing'],
  [
    'an unknown conversation, even of a deleted relationship',
    () =>
      snapshot([], { relationships: [{ ...relationshipRecord(), id: otherBinding, conversation_id: 'f'.repeat(64) }] }),
    'domain_reference_missing',
  ],
  [
    'a status outside its set',
    () => snapshot([delivery('one', 'a', { status: 'lost' })]),
    'domain_invalid_record:timeline_status',
  ],
  ['another version', () => ({ ...snapshot(), schema_version: 2 as 1 }), 'invalid_relationship_snapshot'],
])('%s keeps the whole snapshot out', (_name, build, code) => {
  deleted = new Set([otherBinding]);
  saveEvent('one', 'a');
  saveEvent('two', 'b');
  const { entries, ...rest } = build();
  // The valid entry goes first, so that a snapshot written piece by piece would leave traces
  // behind.
  const given = { ...rest, entries: [timelineEntry(), ...entries] };
  expect(() => relations.save(statePath, device, given)).toThrow(code);
  expect(readDomain(statePath, 'relations', 'relationships', device)).toEqual([]);
  expect(revision()).toBe(0);
});

test('an obsolete delivery goes only while it is still the same one', () => {
  saveEvent('one', 'a');
  saveEvent('one', 'b', { status: 'running', updated_at: 2000 });
  // The third entry has an id like a delivery but is feedback, so that the id alone can't decide
  // what is removed.
  save([delivery('one', 'a'), delivery('one', 'b'), feedback('one', { id: 'delivery:x' })]);
  const obsolete = (id: string, commit: string, relationship_id = bindingId) => ({
    id,
    relationship_id,
    observation_id: observation(commit),
  });
  // Each differs in one point from what is stored: another observation, another relationship, and
  // an entry that is no delivery. None is removed, and the revision stays 1.
  const ignored = [obsolete('delivery:a', 'b'), obsolete('delivery:a', 'a', otherBinding), obsolete('delivery:x', 'a')];
  save([], { obsoleteEntries: ignored });
  expect(revision()).toBe(1);
  save([], { obsoleteEntries: [obsolete('delivery:a', 'a')] });
  expect(entryIds()).toEqual(['delivery:b', 'delivery:x']);
  expect(revision()).toBe(2);
});

// A cleared event differs from an unknown one: its entries are left out quietly, and the rest of
// the snapshot is saved.
test('entries of a cleared event are passed over', async () => {
  saveEvent('one', 'a');
  await clearStoredHistory(statePath, device);
  save([timelineEntry(), feedback('one'), delivery('one', 'a')]);
  expect(entryIds()).toEqual([timelineEntry().id]);
});

test('what belongs to a deleted binding is neither shown nor written', async () => {
  saveEvent('one', 'a');
  save([timelineEntry(), feedback('one')]);
  // The rows are still stored at this point. Readers must leave them out from the moment the
  // binding counts as deleted, before any purge.
  deleted = new Set([bindingId]);
  expect(read()).toMatchObject({ relationships: [], artifacts: [], conversation: {} });
  expect(relations.eventEntries(statePath, device, eventId('one'))).toEqual([]);
  expect(await relations.overview(statePath, device, { offset: 0, limit: 9 })).toMatchObject({ items: [], total: 0 });
  await expect(diagnostics.readTimelineDiagnostics(statePath, device, conversationId)).rejects.toThrow(
    'relationship_not_found',
  );
  // This one still reports the hidden relationship, since a deletion has to find what is left to
  // remove.
  expect(relations.deletionScope(statePath, device, conversationId)).toEqual({
    saved: [{ id: bindingId }],
    exists: true,
  });

  relations.purge(statePath, device, bindingId);
  // A snapshot made before the deletion may still carry the relationship. It is passed over
  // without an error and doesn't bring the purged rows back.
  save([timelineEntry()]);
  expect(readDomain(statePath, 'relations', 'relationships', device)).toEqual([]);
});

test('an artifact goes with its last relationship', () => {
  // Both relationships share one artifact, but the only entry belongs to the first.
  save([timelineEntry()], { relationships: [relationshipRecord(), { ...relationshipRecord(), id: otherBinding }] });
  const artifacts = () => readDomain(statePath, 'relations', 'artifacts', device).length;
  relations.purge(statePath, device, 'unknown');
  expect(revision()).toBe(1);
  relations.purge(statePath, device, bindingId);
  expect([artifacts(), entryIds().length]).toEqual([1, 0]);
  relations.purge(statePath, device, otherBinding);
  // Revision 1 came from the save and one more from each purge that found something. The unknown
  // binding added none.
  expect([artifacts(), revision()]).toEqual([0, 3]);
});

test('only the timelines of what is to be purged are emptied', async () => {
  const other = timelineEntry({ id: `binding:${otherBinding}`, relationship_id: otherBinding });
  save([timelineEntry(), other], {
    relationships: [relationshipRecord(), { ...relationshipRecord(), id: otherBinding }],
  });
  // The unknown id is passed over. A second call finds nothing left to empty, so the revision
  // stays 2.
  await relations.emptyTimelines(statePath, device, [bindingId, 'unknown']);
  expect([entryIds(), revision()]).toEqual([[other.id], 2]);
  await relations.emptyTimelines(statePath, device, [bindingId]);
  expect(revision()).toBe(2);
});

test('a timeline tells what became of its deliveries, and completes the page that is shown', async () => {
  // Two observations of one event: the first waits at attempt 1, the later one has failed at
  // attempt 2.
  saveEvent('one', 'a', { wait_reason: 'agent_busy' }, { 'task-1': 1 });
  saveEvent('one', 'b', { status: 'failed', failure_cause: 'exit', updated_at: 2000 }, { 'task-1': 2 });
  save([feedback('one'), delivery('one', 'a'), delivery('one', 'b', { status: 'failed' })]);
  const shown = await readTimeline(statePath, device, conversationId, createPace());
  // Puts the latest status of the target on both deliveries, while attempts and reasons remain
  // those of each one's own observation. So delivery a tells why it waited and also that it failed
  // in the end.
  addCurrentStatuses(statePath, device, shown);
  shown.sort((a, b) => compareIds(a.id, b.id));
  expect(shown).toMatchObject([
    { id: 'delivery:a', attempts: 1, wait_reason: 'agent_busy', recorded_change: true, current_status: 'failed' },
    { id: 'delivery:b', attempts: 2, failure_cause: 'exit', recorded_change: true, current_status: 'failed' },
    { kind: 'feedback' },
  ]);
  const ids = shown.map(({ id }) => id);
  expect(await readTimeline(statePath, device, conversationId, createPace(), ids)).toHaveLength(3);
  // Ids don't reach beyond their conversation: known ones find nothing under another.
  expect(await readTimeline(statePath, device, 'another', createPace(), ids)).toEqual([]);

  const [first, , last] = shown;
  // Handed over in reverse, to show that the result follows the order given and not that of the
  // ids.
  expect(completeEntries(statePath, device, [last!, first!])).toMatchObject([{ text: 'long' }, { attempts: 1 }]);
});

test('the entries of an event are those that a search through all finds', () => {
  // Unlike the short ids elsewhere in these tests, these carry the relationship, the target and
  // the observation.
  const delivered = (commit: string, relationship_id: string) =>
    delivery('one', commit, { id: `delivery:${relationship_id}:task-1:${observation(commit)}`, relationship_id });
  const binding = (id: string) => ({ relationship: { binding_id: id } });
  // Event one changes its binding between two observations, so its entries are spread over two
  // relationships and must all be found.
  saveEvent('one', 'a', binding(otherBinding));
  saveEvent('one', 'b', { ...binding(bindingId), updated_at: 2000 });
  saveEvent('two', 'c');
  const made = [delivered('a', otherBinding), delivered('b', bindingId), feedback('one'), feedback('two')];
  save([...made, timelineEntry()], {
    relationships: [relationshipRecord(), { ...relationshipRecord(), id: otherBinding }],
  });
  // Reads the whole table by `event_id` as the measure: however the repository finds the entries,
  // the ids and their order have to agree. For the unknown event both are empty.
  const scan = 'SELECT id FROM timeline_entries WHERE event_id = ? ORDER BY id';
  for (const id of ['one', 'two', 'none'].map(eventId)) {
    const found = relations.eventEntries(statePath, device, id);
    const all = domainDB(statePath, 'relations', (db) => db.prepare(scan).pluck().all(id));
    expect(found.map((entry) => entry.id)).toEqual(all);
  }
  expect(relations.eventEntries(statePath, device, eventId('two'))).toEqual([
    {
      id: feedback('two').id,
      conversation_id: conversationId,
      relationship_id: bindingId,
      event_id: eventId('two'),
      kind: 'feedback',
    },
  ]);
});

test('the export of a timeline holds every step of its own deliveries only', async () => {
  saveEvent('one', 'a', {}, { 'task-1': 1 });
  const other = agentTarget({ id: 'task-2', relationship: { binding_id: otherBinding } });
  const notice = agentTarget({ id: 'n', target_kind: 'notification', target_type: 'lark' });
  // Of these three targets only the first belongs to the exported timeline. The second has another
  // binding, and the third is a notification.
  const targets = [agentTarget({ status: 'done', updated_at: 2000 }), other, notice];
  eventsRepository.save(statePath, device, eventRecord('one', { observed_at: 2000, targets }));
  // Only the first step gets a delivery entry. The second is exported nevertheless, with the
  // attempt count of 1 that its own save didn't give.
  save([feedback('one'), delivery('one', 'a')]);

  const exported = await diagnostics.readTimelineDiagnostics(statePath, device, conversationId);
  expect(exported.observations).toMatchObject([
    {
      id: observation('a'),
      event_id: eventId('one'),
      source_event_id: 'one',
      provider: 'github',
      targets: [{ id: 'task-1', status: 'pending', attempts: 1, changed: true, binding_id: bindingId }],
    },
    { occurrence_kind: 'source_commit', targets: [{ id: 'task-1', status: 'done', attempts: 1, changed: true }] },
  ]);

  const check = () => diagnostics.assertTimelineSnapshot(statePath, device, exported);
  // A new entry doesn't invalidate the export. Removing the delivery that it contains does.
  save([timelineEntry()]);
  check();
  save([], {
    obsoleteEntries: [{ id: 'delivery:a', relationship_id: bindingId, observation_id: observation('a') }],
  });
  expect(check).toThrow('relationship_snapshot_expired');
});

test('who knows an earlier revision hears what changed since', () => {
  saveEvent('one', 'a');
  save([timelineEntry()]);
  save([feedback('one')]);
  save([timelineEntry({ title: 'New' })]);
  const since = (from: number) => relations.changedEntries(statePath, device, from, revision());
  // Revision 2 added the feedback and 3 changed the title, so whoever knows 1 gets both, in the
  // order of the revisions.
  expect(since(1)).toEqual([feedback('one').id, timelineEntry().id]);
  expect(since(3)).toEqual([]);
  relations.purge(statePath, device, bindingId);
  // Null is not the same as an empty list: what the purge removed isn't told, so the caller can't
  // rely on what it has and must read anew.
  expect(since(3)).toBeNull();
});
