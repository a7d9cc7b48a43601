import type { Database } from 'better-sqlite3';
import type { ArtifactBindingStore } from '../../contracts/artifacts/artifact-bindings.js';
import type { TimelineObservation } from '../../contracts/artifacts/relationship-views.js';
import { Failure } from '../../contracts/failure.js';
import type { DeliveryTarget, Stored } from '../../data-contracts/index.js';
import type { TimelineSnapshot } from '../../domain/artifacts/timeline-export.js';
import { attemptsOf } from '../../domain/events/event-changes.js';
import { inTurns, type Pace } from '../../domain/pace.js';
import { createPace } from '../../host/pace.js';
import { inHistoryOrder, processHistoryRows, type ProcessRow } from '../events/event-history-sqlite.js';
import { parsed, relationshipsOf } from '../queries.js';
import { domainDB, get, meta, readSnapshot, statement, withDomainStorage } from '../storage/index.js';
import { rowsOf } from './timeline-sqlite.js';

/** The data of one conversation's exported timeline. It never shows deliveries to other conversations. */
export function createTimelineDiagnostics({ deletedBindingIDs }: Pick<ArtifactBindingStore, 'deletedBindingIDs'>) {
  return { readTimelineDiagnostics, assertTimelineSnapshot };

  /** In steps: a long timeline takes seconds. */
  async function readTimelineDiagnostics(
    statePath: string,
    device: string,
    conversationId: string,
  ): Promise<TimelineSnapshot> {
    const pace = createPace();
    const deleted = JSON.stringify([...deletedBindingIDs(statePath, device)]);
    const relations = await readSnapshot(statePath, 'relations', async (db) => {
      const relationships = relationshipsOf(db, device, deleted, conversationId);
      if (relationships.length === 0) throw new Failure('relationship_not_found');
      const { revision, coverage } = meta(db, device);
      return {
        revision,
        coverage,
        relationships,
        artifacts: [...new Set(relationships.map((row) => row.artifact_id))].map((id) =>
          get(db, 'artifacts', device, id),
        ),
        entries: await entriesOf(db, device, new Set(relationships.map(({ id }) => id)), conversationId, pace),
      };
    });
    const conversation = domainDB(statePath, 'agents', (db) => get(db, 'conversations', device, conversationId));
    if (!conversation) throw new Failure('domain_reference_missing');
    const observations = await readSnapshot(statePath, 'events', (db) =>
      observationsOf(db, device, relations.entries, pace),
    );
    return { ...relations, conversation, observations };
  }

  /** Fails when something that was exported is gone. Other changes don't spoil an export. */
  function assertTimelineSnapshot(statePath: string, device: string, snapshot: TimelineSnapshot): void {
    withDomainStorage(statePath, () => {
      const deleted = deletedBindingIDs(statePath, device);
      const current =
        !snapshot.relationships.some(({ id }) => deleted.has(id)) &&
        domainDB(statePath, 'relations', (db) => {
          if (meta(db, device).revision === snapshot.revision) return true;
          const ids = snapshot.entries.map(({ id }) => id);
          const stored = `SELECT count(*) AS count FROM timeline_entries
            WHERE device = ? AND id IN (SELECT value FROM json_each(?))`;
          const row = statement<string[], { count: number }>(db, stored).get(device, JSON.stringify(ids))!;
          return row.count === ids.length;
        });
      if (!current) throw new Failure('relationship_snapshot_expired');
    });
  }
}

const portion = 500;

async function entriesOf(
  db: Database,
  device: string,
  relationships: ReadonlySet<string>,
  conversation: string,
  pace: Pace,
) {
  const rows = await rowsOf(db, device, conversation, pace);
  const some = 'SELECT payload FROM timeline_entries WHERE rowid IN (SELECT value FROM json_each(?))';
  const entries: Stored<'timeline_entries'>[] = [];
  for (let start = 0; start < rows.length; start += portion) {
    if (pace.due) await pace.rest();
    const chosen = JSON.stringify(rows.slice(start, start + portion));
    for (const entry of parsed<Stored<'timeline_entries'>>(statement(db, some).all(chosen))) {
      if (relationships.has(entry.relationship_id)) entries.push(entry);
    }
  }
  return entries;
}

async function observationsOf(
  db: Database,
  device: string,
  entries: readonly Stored<'timeline_entries'>[],
  pace: Pace,
): Promise<TimelineObservation[]> {
  /** By event: the relationship of each of its targets. */
  const events = new Map<string, Map<string, string>>();
  await inTurns(entries, pace, ({ event_id, source, relationship_id }) => {
    if (!event_id || source.module !== 'history') return;
    const targets = events.get(event_id) ?? new Map<string, string>();
    events.set(event_id, targets.set(source.id, relationship_id));
  });
  const observations: TimelineObservation[] = [];
  await inTurns(events, pace, ([event_id, relationships]) => {
    for (const row of processHistoryRows(db, device, event_id, true)) {
      const targets = row.event.targets.filter(({ id, target_type, relationship }) => {
        const own = relationships.get(id);
        const binding = relationship?.binding_id;
        return target_type === 'openclaw' && own !== undefined && (!binding || binding === own);
      });
      if (targets.length === 0) continue;
      const { id, source_commit_id, occurrence_kind, recorded_at, sequence } = row;
      const { source_event_id, provider } = row.event;
      observations.push({
        id,
        event_id,
        source_event_id,
        provider,
        source_commit_id,
        occurrence_kind,
        recorded_at,
        sequence,
        targets: targets.map((target) => stepOf(row, target)),
      });
    }
  });
  if (pace.due) await pace.rest();
  return observations.sort(inHistoryOrder);
}

function stepOf(row: ProcessRow, target: DeliveryTarget): TimelineObservation['targets'][number] {
  return {
    id: target.id,
    status: target.status,
    attempts: attemptsOf(row.attempts, target.id),
    changed: row.changed_targets?.includes(target.id),
    source_status: target.source_status,
    binding_id: target.relationship?.binding_id,
    batch_id: target.batch_id,
    received_at: target.received_at,
    updated_at: target.updated_at,
    observed_at: target.observed_at,
    execution_started_at: target.execution_started_at,
    duration_ms: target.duration_ms,
    exit_code: target.exit_code,
    wait_reason: target.wait_reason,
    skip_reason: target.skip_reason,
    failure_cause: target.failure_cause,
    last_error: target.last_error,
  };
}
