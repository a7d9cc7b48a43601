/*
 * Writes a projected snapshot of relationships, artifacts and timeline entries into a device's
 * relations store and reports which entries changed under which revision. Rows of deleted bindings
 * are dropped first, then the agents and events stores are asked whether the references exist, and
 * only then does the transaction on the relations store begin. Within it, the writes tell whether
 * they changed anything, and the last step turns that, together with coverage and warnings, into
 * at most one new revision. A snapshot that repeats what is stored leaves the revision as it was.
 */
import type { Database } from 'better-sqlite3';
import type { ArtifactBindingStore } from '../../contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../contracts/failure.js';
import type { RelationshipSnapshot } from '../../contracts/artifacts/relationship-snapshot.js';
import { digest, type Coverage } from '../../data-contracts/index.js';
import { storedConversations } from '../agents-sqlite.js';
import {
  advance,
  domainDB,
  eventIsHidden,
  get,
  meta,
  put,
  statement,
  transaction,
  withDomainStorage,
} from '../storage/index.js';

export const defaultCoverage: Coverage = {
  conversation_context: 'not_collected',
  artifact_revisions: 'not_collected',
  content_changes: 'not_collected',
};

/** What a new revision changed of the timelines. */
interface SavedRevision {
  revision: number;
  /**
   * Ids of the entries written or removed. Empty when only artifacts, relationships or the noted
   * metadata changed.
   */
  entries: string[];
}

/** Merges what a projection found into what is stored. Null: it was all there already. */
export function mergeSnapshot(
  statePath: string,
  device: string,
  snapshot: RelationshipSnapshot,
  deletedBindingIDs: ArtifactBindingStore['deletedBindingIDs'],
): SavedRevision | null {
  if (snapshot.schema_version !== 1 || !device) throw new Failure('invalid_relationship_snapshot');
  return withDomainStorage(statePath, () => {
    // A relationship's id is its binding's id, so this one set filters the relationships by id and
    // the entries by relationship_id.
    const deleted = deletedBindingIDs(statePath, device);
    const relationships = snapshot.relationships.filter(({ id }) => !deleted.has(id));
    const entries = snapshot.entries.filter((entry) => !deleted.has(entry.relationship_id));
    checkConversations(statePath, device, snapshot);
    const checkEvent = eventReferences(statePath, device, entries);
    // Artifacts that only dropped relationships used are left out too; otherwise they would be
    // stored with nothing referring to them.
    const artifacts = new Set(relationships.map((relationship) => relationship.artifact_id));

    return domainDB(statePath, 'relations', (db) =>
      transaction(db, () => {
        const written: string[] = [];
        let changed = false;
        // The argument is evaluated before the call, so each put runs even when changed is already
        // true. With `changed ||= put(...)` in the loops, the first change would skip all later
        // writes.
        const note = (took: boolean) => void (changed ||= took);
        for (const artifact of snapshot.artifacts) {
          if (artifacts.has(artifact.id)) note(put(db, 'artifacts', device, artifact));
        }
        for (const relationship of relationships) note(put(db, 'relationships', device, relationship));
        // Removal comes before writing: an entry of this snapshot with the same id is then stored
        // afresh instead of being deleted. Its id can stand in the list twice in that case.
        for (const obsolete of snapshot.obsoleteEntries) {
          if (deleteObsolete(db, device, obsolete)) written.push(obsolete.id);
        }
        for (const entry of entries) {
          if (!checkEvent(entry)) continue;
          // The time of the first collection stays.
          const { observed_at } = get(db, 'timeline_entries', device, entry.id) ?? entry;
          // An entry stored with observed_at 100 that arrives again with 250, otherwise equal, is
          // put with 100 and so doesn't count as a change.
          if (put(db, 'timeline_entries', device, { ...entry, observed_at })) written.push(entry.id);
        }
        // Comes after all writes, so that they share one revision, which meta then reads back.
        const advanced = noteProjection(db, device, snapshot, changed || written.length > 0);
        return advanced ? { revision: meta(db, device).revision, entries: written } : null;
      }),
    );
  });
}

/**
 * Compares counts: two relationships of one conversation ask for one id, and an id that isn't
 * stored makes the result fall short.
 */
function checkConversations(statePath: string, device: string, { relationships }: RelationshipSnapshot): void {
  const ids = new Set(relationships.map((relationship) => relationship.conversation_id));
  const stored = domainDB(statePath, 'agents', (db) => storedConversations(db, device, [...ids]));
  if (stored.length !== ids.size) throw new Failure('domain_reference_missing');
}

/**
 * Reads what the entries refer to, and gives the test for one of them.
 * False: its event was cleared. It fails when the event or the observation isn't there.
 */
function eventReferences(
  statePath: string,
  device: string,
  entries: RelationshipSnapshot['entries'],
): (entry: RelationshipSnapshot['entries'][number]) => boolean {
  const ids = (list: unknown[]) => JSON.stringify([...new Set(list)].filter(Boolean));
  const references = domainDB(statePath, 'events', (db) => {
    const events = 'SELECT id FROM events WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
    // An observation may be in either table, so both are searched and the ids found end up in one
    // map to their events.
    const observations = `
      SELECT id, event_id FROM event_changes WHERE device = :device AND id IN (SELECT value FROM json_each(:ids))
      UNION ALL
      SELECT id, event_id FROM event_observations WHERE device = :device AND id IN (SELECT value FROM json_each(:ids))`;
    return {
      events: statement<string[], { id: string }>(db, events).all(device, ids(entries.map((entry) => entry.event_id))),
      observations: statement<[object], { id: string; event_id: string }>(db, observations).all({
        device,
        ids: ids(entries.map((entry) => entry.observation_id)),
      }),
    };
  });
  const events = new Set(references.events.map(({ id }) => id));
  const observations = new Map(references.observations.map(({ id, event_id }) => [id, event_id]));
  // Both must exist and belong together: an entry that names event e2 with an observation of e1
  // fails although both are stored. An entry with neither passes.
  return ({ event_id, observation_id }) => {
    const known = event_id === undefined || events.has(event_id);
    if (!known && eventIsHidden(statePath, device, event_id)) return false;
    // Stored all the same, it would stop the application at its next start.
    const observed = !observation_id || (event_id !== undefined && observations.get(observation_id) === event_id);
    if (!known || !observed) throw new Failure('domain_reference_missing');
    return true;
  };
}

/**
 * Deletes only a delivery whose relationship and observation still match, so one that has since
 * got another observation stays. IS instead of = lets a null observation_id match a payload that
 * has none.
 */
function deleteObsolete(
  db: Database,
  device: string,
  { id, relationship_id, observation_id }: RelationshipSnapshot['obsoleteEntries'][number],
): boolean {
  const obsolete = `DELETE FROM timeline_entries WHERE device = ? AND id = ? AND relationship_id = ?
    AND json_extract(payload, '$.kind') = 'delivery' AND json_extract(payload, '$.observation_id') IS ?`;
  return statement(db, obsolete).run(device, id, relationship_id, observation_id).changes > 0;
}

function noteProjection(db: Database, device: string, snapshot: RelationshipSnapshot, changed: boolean): boolean {
  // A snapshot without a projection_revision counts as 0, so leaving it out later is no change.
  const { warnings, unmatched_events, projection_revision = 0 } = snapshot;
  const coverage = { ...defaultCoverage, ...snapshot.coverage };
  const noted = { coverage, warnings, unmatched_events, projection_revision };
  const known = meta(db, device);
  // Objects are compared by digest. A name that was never stored counts as different, so a
  // device's first snapshot gets a revision even when it brings no rows.
  const same = (Object.keys(noted) as (keyof typeof noted)[]).every(
    (name) => known[name] !== undefined && digest(known[name]) === digest(noted[name]),
  );
  if (same && !changed) return false;
  advance(db, device, noted);
  return true;
}
