import type { TimelineExport } from '../../contracts/artifacts/relationship-views.js';
import { relationshipTimeline, timelineOrder } from './relationship-timeline.js';

export type TimelineSnapshot = Omit<
  TimelineExport,
  'format' | 'version' | 'exported_at' | 'time_unit' | 'capture_error' | 'nodes'
>;

/** One conversation's timeline as a record that explains itself. */
export function timelineExport(snapshot: TimelineSnapshot, captureError = '', now = Date.now()): TimelineExport {
  const { revision, coverage, conversation, artifacts, relationships, observations } = snapshot;
  const entries = [...snapshot.entries].sort(timelineOrder);
  const changed = new Set(
    observations.flatMap(({ id, targets }) =>
      targets.filter((target) => target.changed).map((target) => JSON.stringify([id, target.id])),
    ),
  );
  const marked = entries.map((entry) => {
    const { kind, observation_id, source } = entry;
    const isChange = kind === 'delivery' && changed.has(JSON.stringify([observation_id, source.id]));
    return isChange ? { ...entry, recorded_change: true } : entry;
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
    nodes: relationshipTimeline(marked).map(({ id, entries }) => ({ id, entry_ids: entries.map((entry) => entry.id) })),
    entries,
    observations,
  };
}

export const timelineFileName = (conversationId: string, now = Date.now()): string =>
  `Tavirn-timeline-${conversationId.slice(0, 12)}-${new Date(now).toISOString().slice(0, 10)}.json`;
