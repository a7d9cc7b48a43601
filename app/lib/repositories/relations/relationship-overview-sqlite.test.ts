/*
 * Checks the order, counts, filters, paging and reviews of the conversation list against a fresh
 * store for each test. The set-up stores four conversations and one snapshot in which a, b and c
 * have relationships and d has none. Most expectations are strings of first letters, so 'abc'
 * means those three conversations in that order. Tests hide relationships by replacing the shared
 * deleted set, without touching the stored rows.
 */
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  artifactRecord,
  conversationRecord,
  device,
  relationshipRecord,
  timelineEntry,
} from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { agentsRepository } from '../agents-sqlite.js';
import { createRelationsRepository } from './relations-sqlite.js';
import type { OverviewQuery } from './relationship-overview-sqlite.js';

/**
 * Midnight UTC on 31 January 2026, as months count from 0. The other times are offsets from it, to
 * fall just inside or outside a day.
 */
const day = Date.UTC(2026, 0, 31);
const conversationId = (letter: string) => letter.repeat(64);
const binding = (digit: string) => digit.repeat(32);
const issue = artifactRecord('github', 'issue', '8');

let statePath: string;
let deleted: Set<string>;
/**
 * The callback reads the variable at each call, so a set assigned in the middle of a test takes
 * effect at once.
 */
const relations = createRelationsRepository({ deletedBindingIDs: () => deleted });
const overview = (query: Partial<OverviewQuery> = {}) =>
  relations.overview(statePath, device, { offset: 0, limit: 30, ...query });
const listed = async (query?: Partial<OverviewQuery>) => (await overview(query)).items.map(({ id }) => id[0]).join('');

beforeEach(() => {
  statePath = join(temporaryFolder(), 'bridge.json.state');
  deleted = new Set();
  const { agent_id: _agent, ...conversation } = conversationRecord();
  // Only b runs on codex, and d gets no relationship, so that nothing but a review can list it.
  // The percent sign in the reference is there for the search cases.
  const conversations = ['a', 'b', 'c', 'd'].map((letter) => ({
    ...conversation,
    id: conversationId(letter),
    reference: `Session ${letter} 100%`,
    runtime: letter === 'b' ? ('codex' as const) : ('openclaw' as const),
  }));
  agentsRepository.saveConversations(statePath, device, conversations);
  const relationship = (id: string, letter: string, updated_at: number | null, artifact = artifactRecord()) => ({
    ...relationshipRecord(),
    id: binding(id),
    conversation_id: conversationId(letter),
    artifact_id: artifact.id,
    created_at: 5,
    updated_at,
  });
  const entry = (id: string, letter: string, of: string, time: Partial<ReturnType<typeof timelineEntry>>) =>
    timelineEntry({ id, conversation_id: conversationId(letter), relationship_id: binding(of), ...time });
  // The latest times are day + 172,800,000 for a (entry z), day + 86,400,000 for b (entry x) and
  // day for c. Relationship 3 has no updated_at, so without x only its created_at of 5 would
  // count.
  relations.save(statePath, device, {
    schema_version: 1,
    observed_at: 1,
    conversations: [],
    obsoleteEntries: [],
    unmatched_events: 0,
    warnings: [],
    coverage: {},
    artifacts: [artifactRecord(), issue],
    relationships: [
      relationship('1', 'a', day + 86_399_000),
      relationship('2', 'a', null, issue),
      relationship('3', 'b', null),
      relationship('4', 'c', day),
    ],
    entries: [
      entry('x', 'b', '3', { occurred_at: day + 86_400_000 }),
      entry('y', 'c', '4', { occurred_at: null, received_at: 0, observed_at: day }),
      { ...entry('z', 'a', '2', { occurred_at: day + 172_800_000 }), artifact_id: issue.id },
      entry('w', 'a', '1', { occurred_at: 7 }),
    ],
  });
});

test('conversations are listed by their latest activity', async () => {
  expect(await overview()).toMatchObject({
    revision: 1,
    total: 3,
    relationship_total: 4,
    agents: [{}, {}],
    coverage: { artifact_revisions: 'not_collected' },
    items: [
      {
        id: conversationId('a'),
        relationship_count: 2,
        updated_at: day + 172_800_000,
        latest_entry: { id: 'z' },
        artifacts: [{ id: issue.id }, { id: artifactRecord().id }],
      },
      { id: conversationId('b'), latest_entry: { id: 'x' } },
      { id: conversationId('c'), updated_at: day },
    ],
  });
  expect(await overview({ compact: true, limit: 1 })).toMatchObject({ total: 3, agents: [] });
  expect((await overview({ compact: true, limit: 1 })).items).toEqual([
    {
      id: conversationId('a'),
      runtime: 'openclaw',
      agent: 'main',
      reference: 'Session a 100%',
      reviews: [],
      updated_at: day + 172_800_000,
      relationship_count: 2,
    },
  ]);
  // Hiding relationship 2 hides entry z with it. What remains of a is relationship 1 at day +
  // 86,399,000, one second behind b, so b comes first. Binding 9 was never stored and changes
  // nothing.
  deleted = new Set([binding('2'), binding('9')]);
  expect((await overview()).items).toMatchObject([{ id: conversationId('b') }, { relationship_count: 1 }, {}]);
  expect((await overview()).relationship_total).toBe(3);
});

test('filters have to meet in one relationship', async () => {
  deleted = new Set([binding('2')]);
  // For 31 January alone, a is in by one second and b, exactly at the next midnight, is out. The
  // underscore in 'a_100' has to be taken literally; as a wildcard it would match the space in 'a
  // 100%'.
  const cases: [Partial<OverviewQuery>, string][] = [
    [{ runtime: 'codex' }, 'b'],
    [{ provider: 'github' }, 'bac'],
    [{ provider: 'gitlab' }, ''],
    [{ q: 'sEssIon A 100%' }, 'a'],
    [{ q: 'a_100' }, ''],
    [{ q: issue.id }, ''],
    [{ from: '2026-01-31', to: '2026-01-31' }, 'ac'],
    [{ from: '2026-02-01' }, 'b'],
    [{ agent_id: 'none' }, ''],
  ];
  for (const [query, expected] of cases) expect([query, await listed(query)]).toEqual([query, expected]);
  deleted = new Set();
  // The search runs over JSON text, so the quotes ask for a whole value of 8. Relationship 2 alone
  // matches, yet the item shows both artifacts: filters choose conversations, not their contents.
  expect(await listed({ q: '"8"' })).toBe('a');
  expect((await overview({ q: '"8"' })).items[0]!.artifacts).toHaveLength(2);
});

test('a later page needs the revision of the first', async () => {
  expect(await listed({ offset: 1, snapshot_at: 1 })).toBe('bc');
  // An offset past the end gives an empty page, but the totals stay.
  expect(await overview({ offset: 9, snapshot_at: 1 })).toMatchObject({ items: [], total: 3, relationship_total: 4 });
  // The store is at revision 1. An offset without a revision fails, and so does revision 0, which
  // counts as given.
  for (const query of [{ offset: 1 }, { snapshot_at: 0 }]) {
    await expect(overview(query)).rejects.toThrow('relationship_snapshot_expired');
  }
});

test('a review round brings its conversation into the list', async () => {
  const conversation = (letter: string) => ({ id: conversationId(letter) });
  const reviews = [
    { id: 'r1', conversation: conversation('d'), round: 2 },
    { conversation: conversation('d') },
    { id: 'r2', conversation: conversation('f') },
  ];
  // d is listed through r1, and the review without an id adds nothing to its reviews. Conversation
  // f isn't stored, so r2 brings no item and the total is 4, not 5.
  const { items, total } = await overview({ reviews });
  expect(total).toBe(4);
  expect(items.at(-1)).toMatchObject({
    id: conversationId('d'),
    relationship_count: 0,
    updated_at: null,
    latest_entry: null,
    reviews: [{ id: 'r1', round: 2 }],
  });
  // d has neither an artifact to match a provider nor an activity to fall into a period, so either
  // filter drops it.
  expect(await listed({ reviews, provider: 'github' })).toBe('abc');
  expect(await listed({ reviews, from: '2026-01-01' })).toBe('abc');
});
