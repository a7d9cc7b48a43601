import type { Database } from 'better-sqlite3';
import type { ArtifactBindingStore } from '../../contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../contracts/failure.js';
import type { RelationshipSnapshot } from '../../contracts/artifacts/relationship-snapshot.js';
import type { Coverage, Metadata, Stored } from '../../data-contracts/index.js';
import { addDeliveryDetails, type DeliveryDetails } from '../events/delivery-details.js';
import { byId, entriesOf, entryTime, parsed, relationshipsOf, visible } from '../queries.js';
import { defaultCoverage, mergeSnapshot } from './relationship-merge-sqlite.js';
import { createRelationshipOverview, type OverviewQuery } from './relationship-overview-sqlite.js';
import { advance, domainDB, get, meta, rows, statement, transaction, withDomainStorage } from '../storage/index.js';

type Relationship = Stored<'relationships'>;
type Entry = Stored<'timeline_entries'>;
type LongFields = 'title' | 'text' | 'event_items' | 'source_url' | 'actor';

/** An entry as it is read; a compact one comes without its long fields. */
export type TimelineEntry = Omit<Entry, LongFields> & Partial<Pick<Entry, LongFields>> & DeliveryDetails;

export interface RelationshipData extends Metadata {
  coverage: Coverage;
  relationships: Relationship[];
  artifacts: Stored<'artifacts'>[];
  entries: TimelineEntry[];
  conversations: Stored<'conversations'>[];
  /** With the data of the whole device only. */
  agents?: Stored<'agents'>[];
}

export type EntrySummary = Pick<Entry, 'id' | 'conversation_id' | 'relationship_id' | 'event_id' | 'kind'>;

export type RelationsRepository = ReturnType<typeof createRelationsRepository>;

/**
 * The relationships between conversations and artifacts, with their timelines.
 * What belongs to a deleted binding is neither shown nor written again.
 */
export function createRelationsRepository(bindings: Pick<ArtifactBindingStore, 'deletedBindingIDs'>) {
  const { deletedBindingIDs } = bindings;
  const readOverview = createRelationshipOverview(bindings);

  /** Removes a relationship with its timeline, and its artifact when nothing else refers to it. */
  function purge(statePath: string, device: string, id: string): void {
    domainDB(statePath, 'relations', (db) =>
      transaction(db, () => {
        const relationship = get(db, 'relationships', device, id);
        if (!relationship) return;
        statement(db, 'DELETE FROM relationships WHERE device = ? AND id = ?').run(device, id);
        const orphan = `DELETE FROM artifacts WHERE device = :device AND id = :artifact_id
          AND NOT EXISTS (SELECT 1 FROM relationships WHERE device = :device AND artifact_id = :artifact_id)`;
        statement(db, orphan).run({ device, artifact_id: relationship.artifact_id });
        advance(db, device);
      }),
    );
  }

  /** One conversation's data, or the whole device's; with `overview` only the latest entry of each conversation. */
  function read(
    statePath: string,
    device: string,
    conversationId?: string,
    overview = false,
    compact = false,
  ): RelationshipData {
    return withDomainStorage(statePath, () => {
      const deleted = JSON.stringify([...deletedBindingIDs(statePath, device)]);
      const relations = domainDB(statePath, 'relations', (db) => {
        const state = meta(db, device);
        const found = {
          ...{ ...state, coverage: state.coverage ?? defaultCoverage },
          relationships: relationshipsOf(db, device, deleted, conversationId),
        };
        if (!conversationId) {
          const entries = overview ? latestEntries(db, device, deleted) : entriesOf(db, device, deleted);
          return { ...found, artifacts: rows(db, 'artifacts', device), entries };
        }
        const artifacts = [...new Set(found.relationships.map((relationship) => relationship.artifact_id))];
        return {
          ...found,
          artifacts: artifacts.flatMap((id) => get(db, 'artifacts', device, id) ?? []),
          entries: entriesOf(db, device, deleted, conversationId, compact),
        };
      });
      if (conversationId) addDeliveryDetails(statePath, device, relations.entries);
      return domainDB(statePath, 'agents', (db) => {
        if (!conversationId) {
          return { ...relations, conversations: rows(db, 'conversations', device), agents: rows(db, 'agents', device) };
        }
        const conversation = get(db, 'conversations', device, conversationId);
        return { ...relations, conversations: conversation ? [conversation] : [] };
      });
    });
  }

  /** Completes the visible page of a timeline that was read compact at this revision. */
  function pageEntries<Shown extends { id: string }>(
    statePath: string,
    device: string,
    conversationId: string,
    entries: readonly Shown[],
    revision: number,
  ): (Entry & Shown)[] {
    return domainDB(statePath, 'relations', (db) => {
      const deleted = deletedBindingIDs(statePath, device);
      const chosen = `SELECT payload FROM timeline_entries
        WHERE device = ? AND conversation_id = ? AND id IN (SELECT value FROM json_each(?))`;
      const ids = JSON.stringify(entries.map(({ id }) => id));
      const stored = parsed<Entry>(statement(db, chosen).all(device, conversationId, ids));
      if (
        meta(db, device).revision !== revision ||
        stored.length !== entries.length ||
        stored.some((entry) => deleted.has(entry.relationship_id))
      ) {
        throw new Failure('relationship_snapshot_expired');
      }
      const complete = new Map(stored.map((entry) => [entry.id, entry]));
      return entries.map((entry) => ({ ...complete.get(entry.id)!, ...entry }));
    });
  }

  /** The places of one event in the timelines. */
  function eventEntries(statePath: string, device: string, eventId: string): EntrySummary[] {
    return withDomainStorage(statePath, () => {
      const deleted = JSON.stringify([...deletedBindingIDs(statePath, device)]);
      const relationships = relationshipsOfEvent(statePath, device, eventId);
      // Entries have no index on their event, but one on their relationship.
      const narrowed = relationships ? 'AND relationship_id IN (SELECT value FROM json_each(:relationships))' : '';
      const own = `SELECT id, conversation_id, relationship_id, event_id, json_extract(payload, '$.kind') AS kind
        FROM timeline_entries
        WHERE device = :device AND event_id = :eventId ${narrowed} AND ${visible('relationship_id', ':deleted')}
        ${byId}`;
      const values = { device, eventId, deleted, relationships: JSON.stringify(relationships) };
      return domainDB(statePath, 'relations', (db) => statement<[object], EntrySummary>(db, own).all(values));
    });
  }

  return {
    save: (statePath: string, device: string, snapshot: RelationshipSnapshot): void =>
      mergeSnapshot(statePath, device, snapshot, deletedBindingIDs),
    purge,
    read,
    pageEntries,
    eventEntries,

    overview(statePath: string, device: string, query: OverviewQuery) {
      const page = readOverview(statePath, device, query);
      return { ...page, coverage: page.coverage ?? defaultCoverage };
    },

    revision: (statePath: string, device: string) =>
      domainDB(statePath, 'relations', (db) => meta(db, device).revision),

    /** How the first import of the journals went. */
    importReport: (statePath: string, device: string): Metadata =>
      domainDB(statePath, 'events', (db) => meta(db, device)),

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

function latestEntries(db: Database, device: string, deleted: string): TimelineEntry[] {
  const latest = `SELECT payload FROM timeline_entries WHERE device = :device AND id IN (
      SELECT id FROM (
        SELECT id, row_number() OVER (PARTITION BY conversation_id ORDER BY ${entryTime} DESC, id) AS place
        FROM timeline_entries WHERE device = :device AND ${visible('relationship_id', ':deleted')}
      ) WHERE place = 1
    ) ORDER BY id`;
  return parsed(statement(db, latest).all({ device, deleted }));
}

/** Every relationship that the event was ever delivered for; undefined when the event isn't stored. */
function relationshipsOfEvent(statePath: string, device: string, eventId: string): string[] | undefined {
  const delivered = `
    WITH targets (list) AS (
      SELECT json_extract(payload, '$.targets') FROM events WHERE device = :device AND id = :eventId
      UNION ALL
      SELECT json_extract(payload, '$.event.targets') FROM event_changes WHERE device = :device AND event_id = :eventId
      UNION ALL
      SELECT json_extract(payload, '$.event.targets') FROM event_observations WHERE device = :device AND event_id = :eventId
    )
    SELECT DISTINCT json_extract(value, '$.relationship.binding_id') AS id FROM targets, json_each(list)`;
  return domainDB(statePath, 'events', (db) => {
    const stored = statement(db, 'SELECT 1 FROM events WHERE device = ? AND id = ?').get(device, eventId);
    if (!stored) return undefined;
    return statement<[object], { id: string | null }>(db, delivered)
      .all({ device, eventId })
      .flatMap(({ id }) => id ?? []);
  });
}
