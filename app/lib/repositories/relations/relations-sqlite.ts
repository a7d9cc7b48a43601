import type { Database } from 'better-sqlite3';
import type { ArtifactBindingStore } from '../../contracts/artifacts/artifact-bindings.js';
import type { RelationshipSnapshot } from '../../contracts/artifacts/relationship-snapshot.js';
import type { Coverage, Metadata, Stored } from '../../data-contracts/index.js';
import { createPace } from '../../host/pace.js';
import { byId, relationshipsOf, visible } from '../queries.js';
import {
  advance,
  domainDB,
  get,
  inSlices,
  meta,
  statement,
  transaction,
  withDomainStorage,
  type Portion,
} from '../storage/index.js';
import { createChangeTrail } from './change-trail.js';
import { defaultCoverage, mergeSnapshot } from './relationship-merge-sqlite.js';
import { createRelationshipOverview, type OverviewQuery } from './relationship-overview-sqlite.js';

type Entry = Stored<'timeline_entries'>;

/** A conversation without its timeline. */
export interface ConversationData extends Metadata {
  coverage: Coverage;
  relationships: Stored<'relationships'>[];
  artifacts: Stored<'artifacts'>[];
  /** Null: no agent ever had it. */
  conversation: Stored<'conversations'> | null;
}

type EntrySummary = Pick<Entry, 'id' | 'conversation_id' | 'relationship_id' | 'event_id' | 'kind'>;

export type RelationsRepository = ReturnType<typeof createRelationsRepository>;

/**
 * The relationships between conversations and artifacts, with their timelines.
 * What belongs to a deleted binding is neither shown nor written again.
 */
export function createRelationsRepository(bindings: Pick<ArtifactBindingStore, 'deletedBindingIDs'>) {
  const { deletedBindingIDs } = bindings;
  const trail = createChangeTrail();
  const accountOf = (...owner: string[]) => JSON.stringify(owner);
  const readOverview = createRelationshipOverview(bindings);

  /** Removes the timelines of relationships that are about to be purged: they may be long. */
  async function emptyTimelines(statePath: string, device: string, ids: readonly string[]): Promise<void> {
    const some = `DELETE FROM timeline_entries WHERE rowid IN (SELECT rowid FROM timeline_entries
      WHERE device = ? AND relationship_id IN (SELECT value FROM json_each(?)) LIMIT 200)`;
    const list = JSON.stringify(ids);
    const portion: Portion = (db) => {
      if (statement(db, some).run(device, list).changes === 0) return null;
      advance(db, device);
      return 0;
    };
    // Writing a slice back takes longer than deleting it.
    await inSlices(statePath, 'relations', portion, createPace(5));
  }

  /** Removes a relationship with its timeline, and its artifact when nothing else refers to it. False: it isn't there. */
  function purge(statePath: string, device: string, id: string): boolean {
    return domainDB(statePath, 'relations', (db) => {
      // To guard the artifact, SQLite would read all relationships of the device once more.
      db.pragma('foreign_keys = OFF');
      try {
        return transaction(db, () => remove(db, device, id));
      } finally {
        db.pragma('foreign_keys = ON');
      }
    });
  }

  function remove(db: Database, device: string, id: string): boolean {
    const relationship = get(db, 'relationships', device, id);
    if (!relationship) return false;
    statement(db, 'DELETE FROM timeline_entries WHERE device = ? AND relationship_id = ?').run(device, id);
    statement(db, 'DELETE FROM relationships WHERE device = ? AND id = ?').run(device, id);
    // This index alone tells the artifacts.
    const orphan = `DELETE FROM artifacts WHERE device = :device AND id = :artifact_id AND NOT EXISTS (
      SELECT 1 FROM relationships INDEXED BY sqlite_autoindex_relationships_2
      WHERE device = :device AND artifact_id = :artifact_id)`;
    statement(db, orphan).run({ device, artifact_id: relationship.artifact_id });
    advance(db, device);
    return true;
  }

  function read(statePath: string, device: string, conversationId: string): ConversationData {
    return withDomainStorage(statePath, () => {
      const deleted = JSON.stringify([...deletedBindingIDs(statePath, device)]);
      const relations = domainDB(statePath, 'relations', (db) => {
        const state = meta(db, device);
        const relationships = relationshipsOf(db, device, deleted, conversationId);
        const artifacts = [...new Set(relationships.map((relationship) => relationship.artifact_id))];
        return {
          ...state,
          coverage: state.coverage ?? defaultCoverage,
          relationships,
          artifacts: artifacts.flatMap((id) => get(db, 'artifacts', device, id) ?? []),
        };
      });
      const conversation = domainDB(statePath, 'agents', (db) => get(db, 'conversations', device, conversationId));
      return { ...relations, conversation };
    });
  }

  /** The places of one event in the timelines: its feedback and its deliveries. */
  function eventEntries(statePath: string, device: string, eventId: string): EntrySummary[] {
    return withDomainStorage(statePath, () => {
      const deleted = JSON.stringify([...deletedBindingIDs(statePath, device)]);
      const beginnings = JSON.stringify(entryBeginnings(statePath, device, eventId));
      // Entries have no index on their event, but their ids begin with what they belong to.
      const own = `SELECT DISTINCT id, conversation_id, relationship_id, event_id, json_extract(payload, '$.kind') AS kind
        FROM (SELECT value AS beginning FROM json_each(:beginnings)) CROSS JOIN timeline_entries
        WHERE device = :device AND id >= beginning AND id < beginning || '~'
          AND event_id = :eventId AND ${visible('relationship_id', ':deleted')}
        ${byId}`;
      const values = { device, eventId, deleted, beginnings };
      return domainDB(statePath, 'relations', (db) => statement<[object], EntrySummary>(db, own).all(values));
    });
  }

  return {
    save(statePath: string, device: string, snapshot: RelationshipSnapshot): void {
      const saved = mergeSnapshot(statePath, device, snapshot, deletedBindingIDs);
      if (saved) trail.note(accountOf(statePath, device), saved.revision, saved.entries);
    },
    emptyTimelines,
    purge,
    read,
    eventEntries,
    /** The timeline entries that were changed between two revisions; null when that isn't known. */
    changedEntries: (statePath: string, device: string, from: number, to: number) =>
      trail.between(accountOf(statePath, device), from, to),

    async overview(statePath: string, device: string, query: OverviewQuery) {
      const page = await readOverview(statePath, device, query);
      return { ...page, coverage: page.coverage ?? defaultCoverage };
    },

    revision: (statePath: string, device: string) =>
      domainDB(statePath, 'relations', (db) => meta(db, device).revision),

    /** How the first import of the journals went. */
    importReport: (statePath: string, device: string): Metadata =>
      domainDB(statePath, 'events', (db) => meta(db, device)),

    /** A relationship and those that it replaced, or that replaced it, when this computer got another identity. */
    sameArtifact(statePath: string, device: string, id: string): { id: string; artifact_id: string }[] {
      const same = `SELECT other.id, artifact_id FROM relationships AS other
        JOIN relationships AS own USING (device, conversation_id, artifact_id) WHERE device = ? AND own.id = ?`;
      return domainDB(statePath, 'relations', (db) =>
        statement<string[], { id: string; artifact_id: string }>(db, same).all(device, id),
      );
    },

    /** What deleting a conversation has to cover, deletions under way included. */
    deletionScope(statePath: string, device: string, conversationId: string) {
      return withDomainStorage(statePath, () => {
        const own = `SELECT id FROM relationships WHERE device = ? AND conversation_id = ? ${byId}`;
        return {
          saved: domainDB(statePath, 'relations', (db) =>
            statement<string[], { id: string }>(db, own).all(device, conversationId),
          ),
          exists: domainDB(statePath, 'agents', (db) => get(db, 'conversations', device, conversationId) !== null),
        };
      });
    },
  };
}

/** How the ids of an event's entries begin, for every relationship that it was ever delivered for. */
function entryBeginnings(statePath: string, device: string, eventId: string): string[] {
  const delivered = `
    WITH targets (list) AS (
      SELECT json_extract(payload, '$.targets') FROM events WHERE device = :device AND id = :eventId
      UNION ALL
      SELECT json_extract(payload, '$.event.targets') FROM event_changes WHERE device = :device AND event_id = :eventId
      UNION ALL
      SELECT json_extract(payload, '$.event.targets') FROM event_observations WHERE device = :device AND event_id = :eventId
    )
    SELECT DISTINCT json_extract(value, '$.relationship.binding_id') AS binding, json_extract(value, '$.id') AS task
      FROM targets, json_each(list)`;
  const found = domainDB(statePath, 'events', (db) =>
    statement<[object], { binding: string | null; task: string }>(db, delivered).all({ device, eventId }),
  );
  return found.flatMap(({ binding, task }) =>
    binding ? [`event:${binding}:${eventId}`, `delivery:${binding}:${task}:`] : [],
  );
}
