/*
 * Times the reads that a stored history has to serve: the conversation list, the projection, the
 * pages of one timeline and its export. Each is paired with a floor, simpler work on the same data
 * such as plain SQL and JSON parsing, and both go into a goal with a ratio. Where a blocks array
 * is passed in, the longest block of the same work is added to it. The timeline measurement also
 * writes new commits and ingests them, so later reads of that state path see a longer history.
 */
import type { Database } from 'better-sqlite3';
import { createRelationshipQuery } from '../../app/lib/application/artifacts/relationship-query.js';
import type { RelationshipDetail } from '../../app/lib/contracts/artifacts/relationship-views.js';
import type { ObservedEvent } from '../../app/lib/contracts/artifacts/relationship-projection.js';
import { conversation, projectRelationships } from '../../app/lib/domain/artifacts/relationship-projection.js';
import { timelineExport } from '../../app/lib/domain/artifacts/timeline-export.js';
import { pieces } from '../../app/lib/host/artifacts/timeline-file.js';
import { createPace } from '../../app/lib/host/pace.js';
import * as artifactBindings from '../../app/lib/repositories/artifacts/artifact-store.js';
import { eventsRepository } from '../../app/lib/repositories/events/events-sqlite.js';
import { createTimelineDiagnostics } from '../../app/lib/repositories/relations/timeline-diagnostics-sqlite.js';
import { testBinding } from '../../test/support/store/bindings.js';
import { relationsRepository, startIngestion } from '../../test/support/store/ingestion.js';
import { sha256, writeCommit } from '../../test/support/store/journal.js';
import { device } from '../../test/support/store/records.js';
import { gateEntry, withStore } from './floors.js';
import { comment } from './history.js';
import { longestBlock, measure, type Goal } from '../measure.js';

const compact = { compact: true, timeline_view: 'activity' } as const;

/** The list of conversations, as the window reads it after every change. */
export async function measureList(statePath: string, rounds: number, blocks: number[]): Promise<Goal> {
  const { queryRelationships } = createRelationshipQuery(relationsRepository);
  // The floor groups all entries of the device by conversation and parses every relationship, but
  // builds no list from them.
  const newest = `SELECT conversation_id, max(coalesce(occurred_at_ms, 0)) FROM timeline_entries
    WHERE device = ? GROUP BY conversation_id`;
  const list = () => queryRelationships({ statePath, device }, { compact: true });
  const times = await measure(rounds, list, () =>
    withStore(statePath, 'relations', (db) => {
      db.prepare(newest).all(device);
      readAll(db, 'SELECT payload FROM relationships WHERE device = ?', device);
    }),
  );
  blocks.push(await longestBlock(list));
  return { name: 'Conversation list', ...times, ratio: 3 };
}

/** Deriving relationships from parts of the history. */
export async function measureProjection(statePath: string, rounds: number): Promise<Goal> {
  const observed = eventsRepository.observations(statePath, device).slice(0, 5000);
  const events = observed.map(({ id, sequence, event, changed_targets = null }): ObservedEvent => ({
    ...event,
    ...{ observation_id: id, source_sequence: sequence, changed_targets, legacy_observation: false },
  }));
  // 5000 events make 100 parts of 50. Array.from rounds a fractional length down, so 4990 events
  // make 99 parts and the last 40 events are left out.
  const parts = Array.from({ length: events.length / 50 }, (_, part) => events.slice(part * 50, (part + 1) * 50));
  const records = [testBinding(0)];
  const times = await measure(
    rounds,
    () => parts.forEach((part) => projectRelationships({ records, events: part, evidence: new Map(), device })),
    () => parts.forEach((part) => void JSON.parse(JSON.stringify(part))),
  );
  return { name: 'Projection', ...times, ratio: 4 };
}

/** One conversation that holds the whole history. */
export async function measureTimeline(statePath: string, rounds: number, blocks: number[]): Promise<Goal[]> {
  // The id comes from binding 0. It stands for the whole history only if that was built with a
  // single conversation.
  const id = conversation(testBinding(0)).id;
  const open = () => createRelationshipQuery(relationsRepository);
  const page = async (query: ReturnType<typeof open>, more = {}) =>
    (await query.queryRelationships(
      { statePath, device },
      { conversation_id: id, ...compact, ...more },
    )) as RelationshipDetail;

  // Each round opens a new query, so nothing that an instance may hold from an earlier page
  // carries over.
  const first = await measure(
    rounds,
    () => page(open()),
    () => readTimeline(statePath, id),
  );
  blocks.push(await longestBlock(() => page(open())));

  const query = open();
  // The first page tells where the next one starts and when it was observed. Both go back with the
  // next request, which ties it to the same state of the timeline.
  const { observed_at, next } = await page(query);
  // The ids of that page are kept so that the floor reads exactly the entries the query returned.
  const shown = (await page(query, { offset: next, snapshot_at: observed_at })).entries.map((entry) => entry.id);
  const following = await measure(
    40,
    () => page(query, { offset: next, snapshot_at: observed_at }),
    () => readPage(statePath, shown),
  );

  const ingest = startIngestion();
  // The commits below count from 0 again, so they get a partition of their own, named after the
  // current time.
  const partition = sha256(String(Date.now()));
  const pass = () => ingest({ statePath, device, partition });
  for (let round = 0; round < 5; round++) {
    // This pass takes in whatever is still waiting, which leaves one new commit for the pass that
    // is measured.
    await pass();
    // Any whole number modulo 1 is 0, so the comment lands in the conversation being read, and the
    // current time gives it a high task number.
    writeCommit(statePath, round, comment(Date.now(), 1), {}, undefined, partition);
    // The first figure is for reading the page while the commit is being ingested, the second for
    // reading it again afterwards. The second starts only when the first has ended.
    blocks.push(await longestBlock(() => Promise.all([pass(), page(query)])), await longestBlock(() => page(query)));
  }
  return [
    { name: 'First timeline page', ...first, ratio: 1.5 },
    { name: 'Next timeline page', ...following, ratio: 2 },
  ];
}

/** Everything that is known of the conversation, as the text of a file. */
export async function measureExport(statePath: string, blocks: number[]): Promise<Goal> {
  const id = conversation(testBinding(0)).id;
  const { readTimelineDiagnostics } = createTimelineDiagnostics(artifactBindings);
  const read = async () => timelineExport(await readTimelineDiagnostics(statePath, device, id), '', createPace());
  const times = await measure(
    7,
    async () => {
      // Asking each piece for its length goes through the whole export without writing a file.
      for (const piece of pieces(await read())) void piece.length;
    },
    async () => JSON.stringify(await readTimelineDiagnostics(statePath, device, id), null, 2),
  );
  // Only the making of the export is checked for blocks here, not the walk through its pieces.
  blocks.push(await longestBlock(read));
  return { name: 'Timeline export', ...times, ratio: 1.5 };
}

function readAll(db: Database, sql: string, ...values: unknown[]): any[] {
  // With pluck a row is just the value of its first column, so a statement passed in has to select
  // its JSON text first.
  const rows = db
    .prepare<unknown[], string>(sql)
    .pluck()
    .all(...values);
  return rows.map((payload) => JSON.parse(payload) as unknown);
}

/** All entries without their texts, and what was recorded of the deliveries. */
function readTimeline(statePath: string, id: string): void {
  const entries = withStore(statePath, 'relations', (db) =>
    readAll(
      db,
      `SELECT json_remove(payload, '$.title', '$.text', '$.event_items', '$.source_url', '$.actor')
        FROM timeline_entries WHERE device = ? AND conversation_id = ?`,
      ...[device, id],
    ),
  );
  // The ids travel as one JSON array that json_each unfolds in the query. One bound value is
  // enough, however many entries the conversation has.
  const observations = JSON.stringify(entries.map(({ observation_id }) => observation_id as unknown));
  const changes = 'SELECT payload FROM event_changes WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  withStore(statePath, 'events', (db) => readAll(db, changes, device, observations));
}

/** The entries of one page, with one look into each store that the answer needs. */
function readPage(statePath: string, ids: readonly string[]): void {
  gateEntry(statePath);
  const state = 'SELECT payload FROM metadata WHERE device = ?';
  const entries = 'SELECT payload FROM timeline_entries WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  withStore(statePath, 'relations', (db) => {
    readAll(db, state, device);
    readAll(db, entries, device, JSON.stringify(ids));
  });
  // The metadata of the relations store was read above, so each of the three stores is asked for
  // it once.
  for (const domain of ['events', 'agents'] as const) withStore(statePath, domain, (db) => readAll(db, state, device));
}
