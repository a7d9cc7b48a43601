import type { Database } from 'better-sqlite3';
import type { ArtifactBindingStore } from '../../contracts/artifacts/artifact-bindings.js';
import type { ListedReview } from '../../contracts/artifacts/relationship-views.js';
import { Failure } from '../../contracts/failure.js';
import type { Metadata, Stored } from '../../data-contracts/index.js';
import { entryTime, parsed, registerSearch, visible } from '../queries.js';
import { domainDB, domainFile, meta, statement } from '../storage/index.js';

/** Without an id it only brings its conversation into the list. */
export type ReviewEntry = ListedReview & { conversation: { id: string } };

export interface OverviewQuery {
  offset: number;
  limit: number;
  /** The revision of the page before. */
  snapshot_at?: number;
  runtime?: string;
  agent_id?: string;
  provider?: string;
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
    updated_at: number | null;
    relationship_count: number;
    artifacts?: Stored<'artifacts'>[];
    latest_entry?: Stored<'timeline_entries'> | null;
  };

interface Overview extends Metadata {
  items: OverviewItem[];
  total: number;
  /** Of the device, whatever the filters. */
  relationship_total: number;
  agents: Stored<'agents'>[];
}

interface Found {
  total: number;
  relationship_total: number;
  id: string | null;
  relationship_count: number;
  activity: number;
}

/** Reads one page of the conversations that have relationships or reviews, newest activity first. */
export function createRelationshipOverview({ deletedBindingIDs }: Pick<ArtifactBindingStore, 'deletedBindingIDs'>) {
  return function readRelationshipOverview(statePath: string, device: string, query: OverviewQuery): Overview {
    return domainDB(statePath, 'relations', (db) => {
      const state = meta(db, device);
      const continues = query.offset !== 0 || (query.snapshot_at ?? null) !== null;
      if (continues && query.snapshot_at !== state.revision) throw new Failure('relationship_snapshot_expired');

      const deleted = JSON.stringify(stillStored(db, device, deletedBindingIDs(statePath, device)));
      statement(db, 'ATTACH ? AS identity_store').run(domainFile(statePath, 'agents'));
      try {
        return { ...state, ...readPage(db, device, query, deleted) };
      } finally {
        statement(db, 'DETACH identity_store').run();
      }
    });
  };
}

function readPage(db: Database, device: string, query: OverviewQuery, deleted: string) {
  const found = selectConversations(db, device, query, deleted);
  const { total, relationship_total } = found[0]!;
  const items = found.flatMap(({ id, relationship_count, activity }): OverviewItem[] => {
    if (id === null) return [];
    const conversation = parsed<Conversation>(
      statement(db, 'SELECT payload FROM identity_store.conversations WHERE device = ? AND id = ?').all(device, id),
    )[0]!;
    const { runtime, agent, reference } = conversation;
    return [
      {
        ...(query.compact ? { id, runtime, agent, reference } : conversation),
        reviews: reviewsOf(id, query.reviews),
        updated_at: activity || null,
        relationship_count,
        ...(!query.compact && {
          artifacts: artifactsOf(db, device, id, deleted),
          latest_entry: latestEntry(db, device, id, deleted),
        }),
      },
    ];
  });
  const agents = 'SELECT payload FROM identity_store.agents WHERE device = ? ORDER BY id';
  return {
    items,
    total,
    relationship_total,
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

function selectConversations(db: Database, device: string, query: OverviewQuery, deleted: string): Found[] {
  const { offset, limit, runtime, agent_id, provider, q, from, to, reviews = [] } = query;
  const values: Record<string, unknown> = { device, deleted, offset, limit };
  values.reviewed = JSON.stringify(reviews.map(({ conversation }) => conversation.id));

  // One row of a conversation has to meet all of these together.
  const row = ['true'];
  const filter = (list: string[], name: string, value: unknown, condition: string) => {
    list.push(condition);
    values[name] = value;
  };
  if (runtime) filter(row, 'runtime', runtime, `json_extract(conversation.payload, '$.runtime') IS :runtime`);
  if (agent_id) filter(row, 'agent_id', agent_id, 'conversation.agent_id IS :agent_id');
  if (provider) filter(row, 'provider', provider, `json_extract(artifact.payload, '$.provider') IS :provider`);
  if (q) {
    registerSearch(db);
    filter(row, 'q', q.toLowerCase(), `holds_text(${searched}, :q)`);
  }
  const period = ['true'];
  if (from) filter(period, 'from', Date.parse(from), 'activity >= :from');
  if (to) filter(period, 'until', Date.parse(to) + 86_400_000, 'activity < :until');

  // Without deletions the index alone gives nearly every entry's time.
  const entries = deleted === '[]' ? 'true' : visible('relationship_id', ':deleted');
  return statement<[object], Found>(
    db,
    `WITH visible (relationship_id, conversation_id, artifact_id, time) AS MATERIALIZED (
       SELECT id, conversation_id, artifact_id,
         coalesce(nullif(json_extract(payload, '$.updated_at'), 0), json_extract(payload, '$.created_at'), 0)
       FROM relationships WHERE device = :device AND ${visible('id', ':deleted')}
       UNION ALL
       SELECT DISTINCT NULL, value, NULL, 0 FROM json_each(:reviewed)
     ),
     entries (conversation_id, time) AS MATERIALIZED (
       SELECT conversation_id, max(${entryTime}) FROM timeline_entries
       WHERE device = :device AND ${entries} GROUP BY conversation_id
     ),
     chosen (id, relationship_count, time) AS MATERIALIZED (
       SELECT conversation.id, count(relationship_id), max(time)
       FROM visible
       JOIN identity_store.conversations AS conversation
         ON conversation.device = :device AND conversation.id = conversation_id
       LEFT JOIN artifacts AS artifact ON artifact.device = :device AND artifact.id = artifact_id
       GROUP BY conversation.id HAVING max(${row.join(' AND ')})
     ),
     active AS MATERIALIZED (
       SELECT id, relationship_count, max(chosen.time, coalesce(entries.time, 0)) AS activity
       FROM chosen LEFT JOIN entries ON conversation_id = id
       WHERE ${period.join(' AND ')}
     )
     SELECT totals.*, page.* FROM (
       SELECT (SELECT count(*) FROM active) AS total,
         (SELECT count(relationship_id) FROM visible) AS relationship_total
     ) AS totals
     LEFT JOIN (SELECT * FROM active ORDER BY activity DESC, id LIMIT :limit OFFSET :offset) AS page
     ORDER BY activity DESC, id`,
  ).all(values);
}

const searched = `json_array(
  json_extract(conversation.payload, '$.reference'), json_extract(conversation.payload, '$.agent'),
  json_extract(conversation.payload, '$.runtime'), json_extract(artifact.payload, '$.title'),
  json_extract(artifact.payload, '$.native_id'), json_extract(artifact.payload, '$.url'))`;

function reviewsOf(conversationId: string, reviews: readonly ReviewEntry[] = []): OverviewItem['reviews'] {
  return reviews
    .filter(({ id, conversation }) => id && conversation.id === conversationId)
    .map(({ conversation: _conversation, ...review }) => review);
}

function artifactsOf(db: Database, device: string, conversation: string, deleted: string): Stored<'artifacts'>[] {
  const own = `SELECT payload FROM artifacts WHERE device = :device AND id IN (
      SELECT artifact_id FROM relationships WHERE device = :device AND conversation_id = :conversation AND ${visible('id', ':deleted')}
    ) ORDER BY id`;
  return parsed(statement(db, own).all({ device, conversation, deleted }));
}

function latestEntry(db: Database, device: string, conversation: string, deleted: string) {
  const latest = `SELECT payload FROM timeline_entries
    WHERE device = ? AND conversation_id = ? AND ${visible('relationship_id', '?')}
    ORDER BY ${entryTime} DESC, id LIMIT 1`;
  return parsed<Stored<'timeline_entries'>>(statement(db, latest).all(device, conversation, deleted))[0] ?? null;
}
