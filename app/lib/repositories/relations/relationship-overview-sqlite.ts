/*
 * Builds one page of a device's conversations, newest activity first, filtered by conversation,
 * artifact and period. The relations store is read as one snapshot, with the agents store attached
 * so that a single query can join both. All matches are found and sorted first, because the order
 * and the total depend on all of them; details are then loaded for the requested slice only. The
 * work is split into portions with rests between them, and the ids of deleted relationships travel
 * as JSON text to the queries that must leave them out.
 */
import type { Database } from 'better-sqlite3';
import type { ArtifactBindingStore } from '../../contracts/artifacts/artifact-bindings.js';
import type { ListedReview } from '../../contracts/artifacts/relationship-views.js';
import { Failure } from '../../contracts/failure.js';
import type { Metadata, Stored } from '../../data-contracts/index.js';
import { inTurns, type Pace } from '../../domain/pace.js';
import { sorted } from '../../domain/sorted.js';
import { createPace } from '../../host/pace.js';
import { entryTime, parsed, registerSearch, visible } from '../queries.js';
import { domainFile, meta, readSnapshot, statement } from '../storage/index.js';

/** Without an id it only brings its conversation into the list. */
export type ReviewEntry = ListedReview & { conversation: { id: string } };

export interface OverviewQuery {
  /**
   * Counts conversations in the filtered and sorted list. Anything but 0 also needs snapshot_at.
   */
  offset: number;
  limit: number;
  /** The revision of the page before. */
  snapshot_at?: number;
  runtime?: string;
  agent_id?: string;
  provider?: string;
  /**
   * Looked for without regard to case in the conversation's reference, agent and runtime and in
   * the artifact's title, native_id and url. An empty text is no filter.
   */
  q?: string;
  /** Dates; that of `to` is included. */
  from?: string;
  to?: string;
  /** Leaves out artifacts, latest entries and agents. */
  compact?: boolean;
  reviews?: readonly ReviewEntry[];
}

type Conversation = Stored<'conversations'>;

export type OverviewItem = Pick<Conversation, 'id' | 'runtime' | 'agent' | 'reference'> &
  Partial<Conversation> & {
    reviews: ListedReview[];
    /**
     * The latest time of the relationships and the timeline; null when none is known.
     */
    updated_at: number | null;
    relationship_count: number;
    artifacts?: Stored<'artifacts'>[];
    latest_entry?: Stored<'timeline_entries'> | null;
  };

interface Overview extends Metadata {
  items: OverviewItem[];
  /**
   * All matches, not just those on this page.
   */
  total: number;
  /** Of the device, whatever the filters. */
  relationship_total: number;
  agents: Stored<'agents'>[];
}

/**
 * What the selection knows of a match before its details are loaded. An activity of 0 means that
 * no time is known.
 */
interface Found {
  id: string;
  relationship_count: number;
  activity: number;
}

/** Reads one page of the conversations that have relationships or reviews, newest activity first. */
export function createRelationshipOverview({ deletedBindingIDs }: Pick<ArtifactBindingStore, 'deletedBindingIDs'>) {
  return function readRelationshipOverview(statePath: string, device: string, query: OverviewQuery): Promise<Overview> {
    // The order follows from every entry of every timeline: for a long history that takes a while.
    return readSnapshot(statePath, 'relations', async (db) => {
      const state = meta(db, device);
      const continues = query.offset !== 0 || (query.snapshot_at ?? null) !== null;
      // A change between two pages could move conversations across the page border, so that one is
      // shown twice or missed. The caller then has to begin again at the first page.
      if (continues && query.snapshot_at !== state.revision) throw new Failure('relationship_snapshot_expired');

      const deleted = JSON.stringify(stillStored(db, device, deletedBindingIDs(statePath, device)));
      // Has to come before any statement that names identity_store is prepared.
      statement(db, 'ATTACH ? AS identity_store').run(domainFile(statePath, 'agents'));
      return { ...state, ...(await readPage(db, device, query, deleted)) };
    });
  };
}

async function readPage(db: Database, device: string, query: OverviewQuery, deleted: string) {
  const pace = createPace();
  const found = await selectConversations(db, device, query, deleted, pace);
  const items: OverviewItem[] = [];
  const shown = found.slice(query.offset, query.offset + query.limit);
  await inTurns(shown, pace, ({ id, relationship_count, activity }) => {
    // The ids come from a join with this same table, so a row is expected here.
    const conversation = parsed<Conversation>(
      statement(db, 'SELECT payload FROM identity_store.conversations WHERE device = ? AND id = ?').all(device, id),
    )[0]!;
    const { runtime, agent, reference } = conversation;
    items.push({
      ...(query.compact ? { id, runtime, agent, reference } : conversation),
      reviews: reviewsOf(id, query.reviews),
      updated_at: activity || null,
      relationship_count,
      ...(!query.compact && {
        artifacts: artifactsOf(db, device, id, deleted),
        latest_entry: latestEntry(db, device, id, deleted),
      }),
    });
  });
  const agents = 'SELECT payload FROM identity_store.agents WHERE device = ? ORDER BY id';
  const relationships = `SELECT count(*) AS total FROM relationships WHERE device = ? AND ${visible('id', '?')}`;
  return {
    items,
    total: found.length,
    relationship_total: statement<string[], { total: number }>(db, relationships).get(device, deleted)!.total,
    agents: query.compact ? [] : parsed<Stored<'agents'>>(statement(db, agents).all(device)),
  };
}

/** Deletions are remembered for ever, but their rows are soon gone: mostly there is nothing to leave out. */
function stillStored(db: Database, device: string, deleted: ReadonlySet<string>): string[] {
  const stored = 'SELECT id FROM relationships WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  return statement<[string, string], { id: string }>(db, stored)
    .all(device, JSON.stringify([...deleted]))
    .map(({ id }) => id);
}

/** How many conversations are looked at together: some milliseconds of work. */
const portion = 50;

/** All that match, in the order of the list. */
async function selectConversations(
  db: Database,
  device: string,
  query: OverviewQuery,
  deleted: string,
  pace: Pace,
): Promise<Found[]> {
  // The query below works in three steps. `visible` gathers the relationships that aren't deleted,
  // plus one row without a relationship for each reviewed conversation; `chosen` joins and filters
  // them by conversation; `active` adds the latest entry's time. count(relationship_id) skips the
  // NULL of a review's row, so a conversation with reviews alone gets 0.
  const { runtime, agent_id, provider, q, from, to, reviews = [] } = query;
  const values: Record<string, unknown> = { device, deleted };
  const reviewed = new Set(reviews.map(({ conversation }) => conversation.id));

  // One row of a conversation has to meet all of these together.
  const row = ['true'];
  // Adds a condition together with the value bound to its name. The lists start with 'true', so
  // they still join to a valid condition when no filter is set.
  const filter = (list: string[], name: string, value: unknown, condition: string) => {
    list.push(condition);
    values[name] = value;
  };
  if (runtime) filter(row, 'runtime', runtime, `json_extract(conversation.payload, '$.runtime') IS :runtime`);
  if (agent_id) filter(row, 'agent_id', agent_id, 'conversation.agent_id IS :agent_id');
  // HAVING takes the maximum over a conversation's rows of all conditions joined by AND. If one
  // relationship meets only the provider and another only the text, both rows give 0 and the
  // conversation is left out. If one row meets both, the conversation is kept and all its visible
  // relationships are counted.
  if (provider) filter(row, 'provider', provider, `json_extract(artifact.payload, '$.provider') IS :provider`);
  if (q) {
    registerSearch(db);
    filter(row, 'q', q.toLowerCase(), `holds_text(${searched}, :q)`);
  }
  // Kept apart from the row conditions, as the activity is known only after grouping and after
  // looking into the timeline.
  const period = ['true'];
  if (from) filter(period, 'from', Date.parse(from), 'activity >= :from');
  // Date.parse reads a plain date as midnight UTC. For '2026-01-31' the limit is midnight of 1
  // February, itself excluded, so the whole last day counts.
  if (to) filter(period, 'until', Date.parse(to) + 86_400_000, 'activity < :until');

  // Without deletions the index alone gives nearly every entry's time.
  const entries = deleted === '[]' ? 'true' : visible('relationship_id', ':deleted');
  // Left to itself, SQLite would go through all conversations for each portion: hence the CROSS JOIN.
  const matching = statement<[object], Found>(
    db,
    `WITH visible (relationship_id, conversation_id, artifact_id, time) AS (
       SELECT id, conversation_id, artifact_id,
         coalesce(nullif(json_extract(payload, '$.updated_at'), 0), json_extract(payload, '$.created_at'), 0)
       FROM relationships
       WHERE device = :device AND conversation_id IN (SELECT value FROM json_each(:ids)) AND ${visible('id', ':deleted')}
       UNION ALL
       SELECT NULL, value, NULL, 0 FROM json_each(:reviewed)
     ),
     chosen (id, relationship_count, time) AS MATERIALIZED (
       SELECT conversation.id, count(relationship_id), max(time)
       FROM visible
       CROSS JOIN identity_store.conversations AS conversation
         ON conversation.device = :device AND conversation.id = conversation_id
       LEFT JOIN artifacts AS artifact ON artifact.device = :device AND artifact.id = artifact_id
       GROUP BY conversation.id HAVING max(${row.join(' AND ')})
     ),
     active AS MATERIALIZED (
       SELECT id, relationship_count, max(time, coalesce((
         SELECT max(${entryTime}) FROM timeline_entries
         WHERE device = :device AND conversation_id = chosen.id AND ${entries}), 0)) AS activity
       FROM chosen
     )
     SELECT * FROM active WHERE ${period.join(' AND ')}`,
  );
  const related = 'SELECT DISTINCT conversation_id AS id FROM relationships WHERE device = ?';
  // Conversations whose relationships are all deleted are still among these; they yield no row in
  // the query unless a review names them.
  const stored = statement<[string], { id: string }>(db, related).all(device);
  const ids = [...new Set([...stored.map(({ id }) => id), ...reviewed])];
  const found: Found[] = [];
  // With 120 ids the portions are 50, 50 and 20. Each id is in exactly one of them, so counts and
  // maxima are complete and the results can simply be appended.
  for (let start = 0; start < ids.length; start += portion) {
    if (pace.due) await pace.rest();
    const some = ids.slice(start, start + portion);
    // Only the reviews of this portion: given the full list, each portion would return the
    // reviewed conversations again.
    const ofReviews = some.filter((id) => reviewed.has(id));
    found.push(...matching.all({ ...values, ids: JSON.stringify(some), reviewed: JSON.stringify(ofReviews) }));
  }
  // Equal activity is decided by id, so that the order is the same for each page of a revision.
  return sorted(found, pace, (a, b) => b.activity - a.activity || (a.id < b.id ? -1 : 1));
}

/**
 * A JSON array keeps the fields apart by quotes and commas, and a missing field becomes null in
 * it, where joining with || would make the whole text NULL.
 */
const searched = `json_array(
  json_extract(conversation.payload, '$.reference'), json_extract(conversation.payload, '$.agent'),
  json_extract(conversation.payload, '$.runtime'), json_extract(artifact.payload, '$.title'),
  json_extract(artifact.payload, '$.native_id'), json_extract(artifact.payload, '$.url'))`;

/**
 * A review without an id has done its part by listing the conversation and isn't shown. The
 * conversation is taken off the others, since the item already stands for it.
 */
function reviewsOf(conversationId: string, reviews: readonly ReviewEntry[] = []): OverviewItem['reviews'] {
  return reviews
    .filter(({ id, conversation }) => id && conversation.id === conversationId)
    .map(({ conversation: _conversation, ...review }) => review);
}

/**
 * IN gives an artifact once even when several relationships refer to it. The filters of the query
 * play no part here.
 */
function artifactsOf(db: Database, device: string, conversation: string, deleted: string): Stored<'artifacts'>[] {
  const own = `SELECT payload FROM artifacts WHERE device = :device AND id IN (
      SELECT artifact_id FROM relationships WHERE device = :device AND conversation_id = :conversation AND ${visible('id', ':deleted')}
    ) ORDER BY id`;
  return parsed(statement(db, own).all({ device, conversation, deleted }));
}

/**
 * Uses the same entryTime as the selection, so this is the entry whose time went into the
 * activity; with equal times the smallest id wins. The item's updated_at can still be later, when
 * a relationship itself was updated after its last entry.
 */
function latestEntry(db: Database, device: string, conversation: string, deleted: string) {
  const latest = `SELECT payload FROM timeline_entries
    WHERE device = ? AND conversation_id = ? AND ${visible('relationship_id', '?')}
    ORDER BY ${entryTime} DESC, id LIMIT 1`;
  return parsed<Stored<'timeline_entries'>>(statement(db, latest).all(device, conversation, deleted))[0] ?? null;
}
