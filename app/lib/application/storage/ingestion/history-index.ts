import type { Delivery } from '../../../repositories/storage/ingestion-reads.js';
import type { HistoryRow } from '../../../repositories/events/event-history-sqlite.js';

/** Groups of one name: events by binding, by former batch and so on. Most have one member. */
function createGroups<Name, Member extends string | number>() {
  const groups = new Map<Name, Member | Set<Member>>();
  return {
    add(name: Name, member: Member): void {
      const group = groups.get(name);
      if (group === undefined) groups.set(name, member);
      else if (group instanceof Set) group.add(member);
      else if (group !== member) groups.set(name, new Set([group, member]));
    },
    of(name: Name): Member[] {
      const group = groups.get(name);
      if (group === undefined) return [];
      return group instanceof Set ? [...group] : [group];
    },
  };
}

/** Two notices with the same number only cost a look too many. */
const noticeNumber = (key: string) => parseInt(key.slice(0, 7), 16);

interface Findings {
  unmatched_events: number;
  warnings: readonly string[];
}

/** What the parts of a history have contributed to its totals. */
export interface Contributions {
  unmatched: [string, number][];
  warnings: [string, readonly string[]][];
  origins: { snapshots: boolean; changes: boolean };
}

/**
 * What has to be known of the whole history to project only a part of it: which events a change concerns,
 * and what each part contributes to the totals. `from`: what an earlier process has found.
 */
export function createHistoryIndex(from?: Contributions) {
  /* There is an entry for each event of the whole history: these hold numbers. */
  const byBinding = createGroups<string, number>();
  const byNotice = createGroups<number, number>();
  const byFormerBatch = createGroups<string, string>();
  /* By one event of each group that was projected together. */
  const unmatched = new Map(from?.unmatched);
  const warnings = new Map(from?.warnings);
  const origins = { snapshots: false, changes: false, ...from?.origins };
  let unmatched_events = [...unmatched.values()].reduce((sum, count) => sum + count, 0);

  return {
    addFormerBatch: (event: string, batch: string) => byFormerBatch.add(batch, event),
    addNotice: (key: string, event: number) => byNotice.add(noticeNumber(key), event),
    eventsOfNotice: (key: string) => byNotice.of(noticeNumber(key)),
    eventsOfBinding: byBinding.of,
    eventsOfFormerBatch: byFormerBatch.of,

    addDelivery({ event, number, binding, formerBatch }: Delivery): void {
      if (binding) byBinding.add(binding, number);
      if (formerBatch) byFormerBatch.add(formerBatch, event);
    },

    addHistory(number: number, rows: readonly HistoryRow[], currentBatches: ReadonlySet<string>): void {
      for (const { event, changed_targets } of rows) {
        origins.snapshots ||= event.capture_origin !== 'source_commit';
        origins.changes ||= changed_targets !== undefined;
        for (const { relationship, batch_id } of event.targets) {
          if (relationship?.binding_id) byBinding.add(relationship.binding_id, number);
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

    /** Events whose evidence couldn't be read, one of each group. */
    doubtful: () => [...warnings.keys()],

    contributions: (): Contributions => ({ unmatched: [...unmatched], warnings: [...warnings], origins }),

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
