import type { TimelineEntry, TimelineNode } from '../../contracts/artifacts/relationship-views.js';
import {
  relationshipTimeline,
  relationshipTimestamp,
  timelineOrder,
} from '../../domain/artifacts/relationship-timeline.js';
import { activityNodes, type ActivityNodes } from '../../domain/artifacts/timeline-pages.js';
import { createPace } from '../../host/journal/pace.js';
import type { ConversationData, RelationsRepository } from '../../repositories/relations/relations-sqlite.js';
import { timelineEntries, timelineRows } from '../../repositories/relations/timeline-sqlite.js';

/** Whose timeline it is. */
export interface TimelineOwner {
  statePath: string;
  device: string;
  conversation: string;
}

export interface ConversationTimeline {
  /** Of the relationships that it was read with. */
  revision: number;
  relationships: ReadonlySet<string>;
  nodes: TimelineNode[];
  activity: ActivityNodes;
  total: number;
  /** The time of its latest entry. */
  latest: number;
}

/** How many entries are read at once: some 20 ms of work. */
const portion = 1000;

interface Kept {
  key: string;
  revision: number;
  entries: Map<string, TimelineEntry>;
  timeline?: ConversationTimeline;
}

/**
 * Reads a conversation's timeline in steps, since it may be long, and keeps the last one: the window asks again
 * for every page and after every change, and then only what changed is read.
 */
export function createConversationTimelines(relations: Pick<RelationsRepository, 'read' | 'changedEntries'>) {
  let kept: Kept | undefined;
  let work: Promise<unknown> = Promise.resolve();

  /** Null when it has to be read, or read again. */
  function current(owner: TimelineOwner, data: ConversationData): ConversationTimeline | null {
    const timeline = kept?.key === keyOf(owner) ? kept.timeline : undefined;
    if (timeline?.revision !== data.revision) return null;
    const visible = new Set(data.relationships.map(({ id }) => id));
    // A deletion hides its entries before it removes them.
    return [...timeline.relationships].every((id) => visible.has(id)) ? timeline : null;
  }

  async function refresh(owner: TimelineOwner): Promise<void> {
    const { statePath, device, conversation } = owner;
    const data = relations.read(statePath, device, conversation);
    if (current(owner, data)) return;
    const pace = createPace();
    const readInto = async <Key>(entries: Kept['entries'], keys: Key[], which: (some: Key[]) => Which) => {
      for (let start = 0; start < keys.length; start += portion) {
        if (pace.due) await pace.rest();
        const some = which(keys.slice(start, start + portion));
        for (const entry of timelineEntries(statePath, device, conversation, some)) entries.set(entry.id, entry);
      }
    };

    const { revision } = data;
    const known = kept?.key === keyOf(owner) ? kept : undefined;
    const changed = known && relations.changedEntries(statePath, device, known.revision, revision);
    const next: Kept = changed ? known : { key: keyOf(owner), revision, entries: new Map() };
    if (changed) {
      for (const id of changed) next.entries.delete(id);
      await readInto(next.entries, changed, (ids) => ({ ids }));
    } else {
      await readInto(next.entries, timelineRows(statePath, device, conversation), (rows) => ({ rows }));
    }

    const visible = new Set(data.relationships.map(({ id }) => id));
    const entries = [...next.entries.values()].filter((entry) => visible.has(entry.relationship_id));
    if (pace.due) await pace.rest();
    entries.sort(timelineOrder);
    if (pace.due) await pace.rest();
    const nodes = relationshipTimeline(entries);
    if (pace.due) await pace.rest();
    next.timeline = {
      ...{ revision, nodes, activity: activityNodes(nodes), total: entries.length },
      relationships: new Set(entries.map(({ relationship_id }) => relationship_id)),
      latest: entries.reduce((latest, entry) => Math.max(latest, relationshipTimestamp(entry).at ?? 0), 0),
    };
    next.revision = revision;
    kept = next;
  }

  return {
    current,
    /** One at a time: they share what is kept. What changes meanwhile is left to the next one. */
    refresh(owner: TimelineOwner): Promise<void> {
      const next = work.then(() => refresh(owner));
      work = next.catch(() => {});
      return next;
    },
  };
}

type Which = Parameters<typeof timelineEntries>[3];

const keyOf = ({ statePath, device, conversation }: TimelineOwner) => JSON.stringify([statePath, device, conversation]);
