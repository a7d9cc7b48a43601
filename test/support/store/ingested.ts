/*
 * Turns a store into a sorted list of JSON strings, so that two stores can be compared whatever
 * order their rows were saved in. Names that depend on that order are replaced first, and fields
 * that only count or tell the time are dropped.
 */
import { expect } from 'vitest';
import { eventsRepository } from '../../../app/lib/repositories/events/events-sqlite.js';
import { readDomain } from '../../../app/lib/repositories/storage/index.js';
import { device } from './records.js';

/** Everything that is stored, but for clocks and for what only counts writes. */
export function contentOf(statePath: string): string[] {
  const [state] = readDomain(statePath, 'relations', 'metadata', device);
  const { revision: _revision, projection_revision, ...totals } = state!;
  // A projection made from an older revision of the events fails here, before any content is
  // compared.
  expect(projection_revision).toBe(eventsRepository.revision(statePath, device));
  const observations = eventsRepository.observations(statePath, device);
  // Derived observations are named after the order in which they were saved: here, by their place in their event.
  const names = new Map<string, string>();
  const counts = new Map<string, number>();
  // Two observations of event E become "E 0" and "E 1", in the order in which the repository
  // returns them.
  for (const { id, event_id } of observations) {
    const place = counts.get(event_id) ?? 0;
    counts.set(event_id, place + 1);
    names.set(id, `${event_id} ${place}`);
  }
  const relations = (['timeline_entries', 'relationships', 'artifacts'] as const).map((table) =>
    readDomain(statePath, 'relations', table, device),
  );
  const agents = (['conversations', 'agents'] as const).map((table) => readDomain(statePath, 'agents', table, device));
  const records = [...relations, ...agents, observations];
  return [...records.flat(), ...eventsRepository.all(statePath, device), totals]
    .map((record) =>
      JSON.stringify(record, (name, value: unknown) => (counters.has(name) ? undefined : value))
        .replace(/observation:v2:[a-f0-9]{64}/g, (id) => names.get(id) ?? id)
        .replace(/derived:[a-z0-9:]+/g, 'derived'),
    )
    .sort();
}

/**
 * The replacer returns undefined for these, and JSON.stringify then omits the member at every
 * depth.
 */
const counters = new Set([
  ...['record_revision', 'sequence', 'source_sequence', 'namespace_id'],
  ...['observed_at', 'recorded_at'],
]);
