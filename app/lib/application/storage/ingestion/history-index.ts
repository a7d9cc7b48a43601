import type { FormerBatch } from '../../../repositories/ingestion-reads.js';
import type { HistoryRow } from '../../../repositories/events/event-history-sqlite.js';

/** Groups of one name: events by binding, by former batch and so on. */
function createGroups() {
  const groups = new Map<string, Set<string>>();
  return {
    add(name: string, member: string): void {
      const group = groups.get(name);
      if (group) group.add(member);
      else groups.set(name, new Set([member]));
    },
    of: (name: string): Iterable<string> => groups.get(name) ?? [],
  };
}

interface Findings {
  unmatched_events: number;
  warnings: readonly string[];
}

/**
 * What has to be known of the whole history to project only a part of it: which events a change concerns,
 * and what each part contributes to the totals.
 */
export function createHistoryIndex() {
  const byBinding = createGroups();
  const byFormerBatch = createGroups();
  const byNotice = new Map<string, string>();
  /* By one event of each group that was projected together. */
  const unmatched = new Map<string, number>();
  const warnings = new Map<string, readonly string[]>();
  const origins = { snapshots: false, changes: false };
  let unmatched_events = 0;

  return {
    addFormerBatch: ({ event, batch }: FormerBatch) => byFormerBatch.add(batch, event),
    addNotice: (key: string, event: string) => void byNotice.set(key, event),
    eventOfNotice: (key: string) => byNotice.get(key),
    eventsOfBinding: byBinding.of,
    eventsOfFormerBatch: byFormerBatch.of,

    addHistory(rows: readonly HistoryRow[], currentBatches: ReadonlySet<string>): void {
      for (const { event, changed_targets } of rows) {
        origins.snapshots ||= event.capture_origin !== 'source_commit';
        origins.changes ||= changed_targets !== undefined;
        for (const { relationship, batch_id } of event.targets) {
          if (relationship?.binding_id) byBinding.add(relationship.binding_id, event.id);
          if (batch_id && !currentBatches.has(batch_id)) byFormerBatch.add(batch_id, event.id);
        }
      }
    },

    /** Replaces what was found of these events. Groups only ever grow together, never apart. */
    setFindings(events: readonly string[], found: Findings): void {
      for (const event of events) {
        unmatched_events -= unmatched.get(event) ?? 0;
        unmatched.delete(event);
        warnings.delete(event);
      }
      unmatched_events += found.unmatched_events;
      if (found.unmatched_events > 0) unmatched.set(events[0]!, found.unmatched_events);
      if (found.warnings.length > 0) warnings.set(events[0]!, found.warnings);
    },

    totals: () => ({
      unmatched_events,
      warnings: [...new Set([...warnings.values()].flat())].sort(),
      state_history: origins.snapshots
        ? 'partial_snapshots'
        : origins.changes
          ? 'observed_changes'
          : 'observed_commits',
    }),
  };
}

export type HistoryIndex = ReturnType<typeof createHistoryIndex>;
