/*
 * Reads stored observations and groups them by event, either for given ids or for everything that
 * shares batches with one event, directly or through others. The groups can then be flattened into
 * one ordered list of observed events.
 */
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
    // An event without observations gets no entry at all, rather than an empty list.
    for (const row of eventsStore.observations(statePath, device, ids)) {
      const rows = histories.get(row.event_id);
      if (rows) rows.push(row);
      else histories.set(row.event_id, [row]);
    }
    return histories;
  }

  return {
    read,
    /** The histories of an event and of all that hang together with it by their batches. */
    connected(event: string): Histories {
      const histories: Histories = new Map();
      const batches = new Set<string>();
      // Widens in rounds: if A and B share batch 1, and B and C share batch 2, A leads to B and
      // then B to C. Each further round needs a batch not seen before, so circles come to an end.
      for (let next = [event]; next.length > 0;) {
        const found = read(next);
        found.forEach((rows, id) => histories.set(id, rows));
        const fresh = [...found.values()].flatMap(batchesOf).filter((batch) => !batches.has(batch));
        if (fresh.length === 0) break;
        fresh.forEach((batch) => batches.add(batch));
        const sharing = eventsStore.inBatches(statePath, device, fresh);
        for (const batch of fresh) sharing.push(...eventsOfFormerBatch(batch));
        // Events already read are left out, as are repeats from several batches.
        next = [...new Set(sharing)].filter((id) => !histories.has(id));
      }
      return histories;
    },
  };
}

/**
 * Targets without a batch vanish, since `flatMap` drops the empty list.
 */
const batchesOf = (rows: readonly HistoryRow[]) =>
  rows.flatMap(({ event }) => event.targets.flatMap(({ batch_id }) => batch_id ?? []));

/** All observations, in history order. */
export const observedEvents = (histories: Histories): ObservedEvent[] =>
  [...histories.values()].flat().sort(inHistoryOrder).map(observedEvent);

const observedEvent = ({ id, sequence, event, changed_targets }: HistoryRow): ObservedEvent => ({
  ...event,
  observation_id: id,
  source_sequence: sequence,
  changed_targets: changed_targets ?? null,
  legacy_observation: id.startsWith('observation:v1:'),
});
