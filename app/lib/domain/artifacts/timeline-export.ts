/*
 * Turns a snapshot into an export: it sorts the entries, marks the deliveries that an observation
 * recorded as changes, groups them event by event and sorts the resulting nodes. Nodes refer to
 * entries by id, so the entries are written once. The longer loops go through the given pace.
 */
import type { TimelineEntry, TimelineExport, TimelineNode } from '../../contracts/artifacts/relationship-views.js';
import { inTurns, type Pace } from '../pace.js';
import { sorted } from '../sorted.js';
import { relationshipTimeline, timelineOrder } from './relationship-timeline.js';

export type TimelineSnapshot = Omit<
  TimelineExport,
  'format' | 'version' | 'exported_at' | 'time_unit' | 'capture_error' | 'nodes'
>;

/** One conversation's timeline as a record that explains itself. */
export async function timelineExport(
  snapshot: TimelineSnapshot,
  captureError: string,
  pace: Pace,
  now = Date.now(),
): Promise<TimelineExport> {
  const { revision, coverage, conversation, artifacts, relationships, observations } = snapshot;
  const entries = await sorted(snapshot.entries, pace, timelineOrder);
  const changed = new Set<string>();
  await inTurns(observations, pace, ({ id, targets }) => {
    for (const target of targets) if (target.changed) changed.add(keyOf(id, target.id));
  });
  /** Entries of different events never share a node. */
  const events = new Map<string, TimelineEntry[]>();
  await inTurns(entries, pace, (entry) => {
    // Observation and task must both match, since one observation can list several targets and
    // only some of them changed.
    const isChange = entry.kind === 'delivery' && changed.has(keyOf(entry.observation_id, entry.source.id));
    // The mark goes on a copy. `entries` is exported as well and has to stay as stored.
    const marked = isChange ? { ...entry, recorded_change: true } : entry;
    const event = events.get(entry.event_id ?? '');
    if (event) event.push(marked);
    else events.set(entry.event_id ?? '', [marked]);
  });
  // Nodes arrive event by event here, so they need the final sort to stand in timeline order.
  const nodes: TimelineNode[] = [];
  await inTurns(events.values(), pace, (event) => {
    for (const node of relationshipTimeline(event)) nodes.push(node);
  });
  return {
    format: 'tavirn.conversation-timeline',
    version: 1,
    exported_at: new Date(now).toISOString(),
    time_unit: 'unix_ms',
    revision,
    coverage,
    capture_error: captureError,
    conversation,
    artifacts,
    relationships,
    nodes: (await sorted(nodes, pace, inTimeline)).map((node) => ({
      id: node.id,
      entry_ids: node.entries.map(({ id }) => id),
    })),
    entries,
    observations,
  };
}

/**
 * The first entry is the earliest of its node, because the entries were sorted before they were
 * grouped.
 */
const inTimeline = (a: TimelineNode, b: TimelineNode) => timelineOrder(a.entries[0]!, b.entries[0]!);

/**
 * The separator keeps pairs apart that would otherwise run together, such as 'a' with 'bc' and
 * 'ab' with 'c'.
 */
const keyOf = (...ids: unknown[]) => ids.join('\0');

export const timelineFileName = (conversationId: string, now = Date.now()): string =>
  `Tavirn-timeline-${conversationId.slice(0, 12)}-${new Date(now).toISOString().slice(0, 10)}.json`;
