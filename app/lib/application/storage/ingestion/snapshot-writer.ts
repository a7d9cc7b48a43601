/*
 * Saves projected parts of a device's history in the relations store, together with totals that
 * describe the whole history. `save` takes fresh totals from `current` when its caller calls the
 * history complete, and otherwise the ones held in `saved`. `saved` is filled on first need from
 * the stored state and replaced after a save, so that `isComplete` can compare it with what the
 * index says now.
 */
import type { ProjectionInput, ProjectRelationships } from '../../../contracts/artifacts/relationship-projection.js';
import type { RelationshipSnapshot } from '../../../contracts/artifacts/relationship-snapshot.js';
import { canonicalText } from '../../../domain/facts.js';
import { relationsState } from '../../../repositories/storage/ingestion-reads.js';
import type { RelationsRepository } from '../../../repositories/relations/relations-sqlite.js';
import type { HistoryIndex } from './history-index.js';

type Totals = Required<
  Pick<RelationshipSnapshot, 'unmatched_events' | 'warnings' | 'coverage' | 'projection_revision'>
>;

export interface SnapshotWriterDependencies {
  relationsStore: Pick<RelationsRepository, 'save'>;
  project: ProjectRelationships;
  index: Pick<HistoryIndex, 'totals'>;
  revision: () => number;
  now: () => number;
  /** An earlier process has saved everything that is known. */
  complete: boolean;
}

/** Projects parts of the history, and saves them with the totals of the whole. */
export function createSnapshotWriter(statePath: string, device: string, deps: SnapshotWriterDependencies) {
  const { relationsStore, index, now } = deps;
  const project = (part: Partial<ProjectionInput> = {}) =>
    deps.project({ records: [], events: [], evidence: new Map(), device, observedAt: now(), ...part });

  function current(): Totals {
    // `state_history` leaves the top level here and goes into `coverage`, over a value of that
    // name from the empty projection.
    const { state_history, ...totals } = index.totals();
    const { coverage } = project();
    return { ...totals, coverage: { ...coverage, state_history }, projection_revision: deps.revision() };
  }

  // Null means that the stored totals haven't been read yet.
  let saved = deps.complete ? current() : null;

  function stored(): Totals {
    const state = relationsState(statePath, device);
    const { unmatched_events = 0, warnings = [], coverage = {}, projection_revision = 0 } = state;
    return { unmatched_events, warnings, coverage, projection_revision };
  }

  /** Until the whole is known again, its totals stay what they were. */
  function save(part: Partial<RelationshipSnapshot>, complete: boolean): void {
    saved ??= stored();
    const totals = complete ? current() : saved;
    // Later spreads win: `part` replaces the empty lists, and `totals` replace those four fields
    // even if `part` carries them.
    relationsStore.save(statePath, device, {
      schema_version: 1,
      observed_at: now(),
      conversations: [],
      artifacts: [],
      relationships: [],
      entries: [],
      obsoleteEntries: [],
      ...part,
      ...totals,
    });
    // Set after the store has returned: if saving throws, `isComplete` still compares with the
    // former totals.
    saved = totals;
  }

  return {
    project,
    save,
    isComplete: () => canonicalText((saved ??= stored())) === canonicalText(current()),
  };
}
