import type { TimelineEntry, TimelineNode, TimestampKind } from '../../contracts/artifacts/relationship-views.js';
import { compareIds } from '../events/id-order.js';

/* The window groups what it reads with this module too. */

/** When the fact of an entry happened, as well as that is known. */
export function relationshipTimestamp(entry: Pick<TimelineEntry, 'occurred_at' | 'received_at' | 'observed_at'>): {
  at: number | null;
  kind: TimestampKind;
} {
  const { occurred_at, received_at, observed_at } = entry;
  if (isTime(occurred_at)) return { at: occurred_at, kind: 'occurred' };
  if (isTime(received_at)) return { at: received_at, kind: 'received' };
  if (isTime(observed_at)) return { at: observed_at, kind: 'observed' };
  return { at: null, kind: 'unknown' };
}

const isTime = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;

/** The order in which the entries were captured. */
export function observationOrder(a: TimelineEntry, b: TimelineEntry): number {
  return (
    (a.observed_at ?? 0) - (b.observed_at ?? 0) ||
    (a.source_sequence ?? 0) - (b.source_sequence ?? 0) ||
    compareIds(a.id, b.id)
  );
}

/** Earliest first; what has no time comes last. */
export function timelineOrder(a: TimelineEntry, b: TimelineEntry): number {
  const first = relationshipTimestamp(a).at;
  const second = relationshipTimestamp(b).at;
  if (first === second) return observationOrder(a, b);
  if (first === null || second === null) return first === null ? 1 : -1;
  return first - second;
}

/** The event that an entry shows. A reply may answer several, so it never names one. */
export const linkedEventID = ({ kind, event_id }: Pick<TimelineEntry, 'kind' | 'event_id'>): string =>
  (kind === 'feedback' || kind === 'delivery') && event_id ? event_id : '';

/** One conversation's entries in timeline order as nodes. Those of a page come back exactly as the page was cut. */
export function relationshipTimeline<Entry extends TimelineEntry>(entries: readonly Entry[]): TimelineNode<Entry>[] {
  const heads = runHeads(entries);
  const nodes = new Map<string, TimelineNode<Entry>>();
  for (const entry of entries) {
    const head = heads.get(entry);
    const key = entry.timeline_node_id || (head && !head.observation_id ? head.id : factGroup(head ?? entry));
    const node = nodes.get(key);
    if (node) node.entries.push(entry);
    else nodes.set(key, { id: entry.timeline_node_id || (head ?? entry).id, entries: [entry] });
  }
  return [...nodes.values()];
}

/** Equal for one fact that was recorded several times. */
function factGroup(entry: TimelineEntry): string {
  const { id, kind, batch_id, event_id, observation_id, status, native_id } = entry;
  if (kind === 'association' || (!batch_id && !event_id)) return id;
  const times = [entry.occurred_at, entry.received_at, relationshipTimestamp(entry).at];
  return [kind, batch_id, event_id, observation_id, status, native_id, ...times].join('\0');
}

/** For each delivery the first one of its run: of the same task, with the state unchanged since. */
function runHeads<Entry extends TimelineEntry>(entries: readonly Entry[]): Map<Entry, Entry> {
  const streams = new Map<string, Entry[]>();
  for (const entry of entries) {
    const { kind, event_id, relationship_id, source, status, timeline_node_id } = entry;
    if (kind !== 'delivery' || timeline_node_id || !event_id || !status) continue;
    if (!relationship_id || !source?.module || !source.id) continue;
    const key = [relationship_id, event_id, source.module, source.id].join('\0');
    const stream = streams.get(key);
    if (stream) stream.push(entry);
    else streams.set(key, [entry]);
  }
  const heads = new Map<Entry, Entry>();
  for (const stream of streams.values()) {
    let previous: Entry | undefined;
    for (const entry of stream.sort(observationOrder)) {
      const continues = previous && !entry.recorded_change && sameState(previous, entry);
      heads.set(entry, continues ? heads.get(previous!)! : entry);
      previous = entry;
    }
  }
  return heads;
}

/** Whether a delivery or reply stands as it did. */
export function sameState(a: TimelineEntry, b: TimelineEntry): boolean {
  return (
    a.status === b.status &&
    (a.attempts ?? null) === (b.attempts ?? null) &&
    (['error', 'batch_id', 'wait_reason', 'skip_reason', 'failure_cause'] as const).every(
      (name) => (a[name] || '') === (b[name] || ''),
    )
  );
}
