import type { ObservedEvent } from '../../../contracts/artifacts/relationship-projection.js';
import { inHistoryOrder, type HistoryRow } from '../../../repositories/events/event-history-sqlite.js';
import type { EventsRepository } from '../../../repositories/events/events-sqlite.js';

/** By event id. */
type Histories = Map<string, HistoryRow[]>;

interface Dependencies {
  eventsStore: Pick<EventsRepository, 'observations' | 'inBatches'>;
  /** Events that a batch once delivered and no longer names. */
  eventsOfFormerBatch: (batch: string) => Iterable<string>;
}

export function createHistoryReader(statePath: string, device: string, deps: Dependencies) {
  const { eventsStore, eventsOfFormerBatch } = deps;

  function read(ids: readonly string[]): Histories {
    const histories: Histories = new Map();
    for (const row of eventsStore.observations(statePath, device, ids)) {
      const rows = histories.get(row.event_id);
      if (rows) rows.push(row);
      else histories.set(row.event_id, [row]);
    }
    return histories;
  }

  return {
    read,
    /** The histories of these events and of all that hang together with them by their batches. */
    connected(ids: readonly string[]): Histories {
      const histories: Histories = new Map();
      const batches = new Set<string>();
      for (let next = ids; next.length > 0;) {
        const found = read(next);
        found.forEach((rows, id) => histories.set(id, rows));
        const fresh = [...found.values()].flatMap(batchesOf).filter((batch) => !batches.has(batch));
        if (fresh.length === 0) break;
        fresh.forEach((batch) => batches.add(batch));
        const sharing = eventsStore.inBatches(statePath, device, fresh);
        for (const batch of fresh) sharing.push(...eventsOfFormerBatch(batch));
        next = [...new Set(sharing)].filter((id) => !histories.has(id));
      }
      return histories;
    },
  };
}

const batchesOf = (rows: readonly HistoryRow[]) =>
  rows.flatMap(({ event }) => event.targets.flatMap(({ batch_id }) => batch_id ?? []));

interface Group {
  rows: HistoryRow[];
  batches: Set<string>;
}

/** The observations of each set of events that hang together, in history order. */
export function groupsOf(histories: Histories): ObservedEvent[][] {
  const groups = new Set<Group>();
  const byBatch = new Map<string, Group>();
  for (const rows of histories.values()) {
    const group: Group = { rows: [...rows], batches: new Set(batchesOf(rows)) };
    for (const other of new Set([...group.batches].flatMap((batch) => byBatch.get(batch) ?? []))) {
      group.rows.push(...other.rows);
      for (const batch of other.batches) group.batches.add(batch);
      groups.delete(other);
    }
    for (const batch of group.batches) byBatch.set(batch, group);
    groups.add(group);
  }
  return Array.from(groups, ({ rows }) => rows.sort(inHistoryOrder).map(observedEvent));
}

const observedEvent = ({ id, sequence, event, changed_targets }: HistoryRow): ObservedEvent => ({
  ...event,
  observation_id: id,
  source_sequence: sequence,
  changed_targets: changed_targets ?? null,
  legacy_observation: id.startsWith('observation:v1:'),
});
