import type { TimelineEntry, TimelineNode } from '../../contracts/artifacts/relationship-views.js';
import {
  relationshipTimeline,
  relationshipTimestamp,
  timelineOrder,
} from '../../domain/artifacts/relationship-timeline.js';
import { activityNodes, type ActivityNodes } from '../../domain/artifacts/timeline-pages.js';
import { inTurns, type Pace } from '../../domain/pace.js';
import { sorted } from '../../domain/sorted.js';
import { createPace } from '../../host/pace.js';
import type { ConversationData, RelationsRepository } from '../../repositories/relations/relations-sqlite.js';
import { readTimeline } from '../../repositories/relations/timeline-sqlite.js';

/** Whose timeline it is. */
interface TimelineOwner {
  statePath: string;
  device: string;
  conversation: string;
}

export interface ConversationTimeline {
  /** As of which state of the store. */
  revision: number;
  nodes: TimelineNode[];
  activity: ActivityNodes & { steps: WeakMap<TimelineEntry, TimelineEntry[]> };
  total: number;
  /** The time of its latest entry. */
  latest: number;
  /** Those that the entries belong to. */
  relationships: ReadonlySet<string>;
}

/** A node as it stands in the whole timeline, and what the activity view leaves of it. */
interface Placed {
  node: TimelineNode;
  active?: TimelineNode;
}

interface Kept {
  key: string;
  entries: Map<string, TimelineEntry>;
  placed: Placed[];
  timeline: ConversationTimeline;
}

/**
 * Reads a conversation's timeline in steps, since it may be long, and keeps the last one: the window asks again
 * for every page and after every change, and then only what changed is read and grouped.
 */
export function createConversationTimelines(relations: Pick<RelationsRepository, 'read' | 'changedEntries'>) {
  let kept: Kept | undefined;
  let work: Promise<unknown> = Promise.resolve();

  /** Null when it has to be read, or read again. `read`: that state will do as well, unless something of it is gone. */
  function current(owner: TimelineOwner, data: ConversationData, read = data.revision): ConversationTimeline | null {
    if (kept?.key !== keyOf(owner) || ![data.revision, read].includes(kept.timeline.revision)) return null;
    return isVisible(kept, data) ? kept.timeline : null;
  }

  async function refresh(owner: TimelineOwner): Promise<number> {
    const { statePath, device, conversation } = owner;
    const data = relations.read(statePath, device, conversation);
    if (current(owner, data)) return data.revision;
    const known = kept?.key === keyOf(owner) && isVisible(kept, data) ? kept : undefined;
    const changed = known && relations.changedEntries(statePath, device, known.timeline.revision, data.revision);
    const before = changed ? known : undefined;
    // Nobody may go on with half of the changes.
    kept = undefined;

    // The reads before and after it can't rest.
    const pace = createPace(8);
    const read = await readEntries(owner, pace, changed ?? undefined, before?.entries);
    const { groups, ...totals } = await groupEntries(read, data, pace);
    const placed = await placeNodes(groups, read.touched, before, pace);
    const timeline = { revision: data.revision, ...(await lineUp(placed, pace)), ...totals };
    kept = { key: keyOf(owner), entries: read.entries, placed: placed.nodes, timeline };
    return data.revision;
  }

  return {
    current,
    /** One at a time: they share what is kept. What changes meanwhile is left to the next one. Gives the state read. */
    refresh(owner: TimelineOwner): Promise<number> {
      const next = work.then(() => refresh(owner));
      work = next.catch(() => {});
      return next;
    },
    /** For whoever finds an entry gone although nothing says so, as after a clearing that was cut off. */
    forget(): void {
      kept = undefined;
    },
  };
}

interface Read {
  entries: Map<string, TimelineEntry>;
  /** The events whose entries changed: those of different events never share a node. */
  touched: Set<string>;
}

/** Brings the known entries up to date, or reads all. */
async function readEntries(
  { statePath, device, conversation }: TimelineOwner,
  pace: Pace,
  changed?: readonly string[],
  entries = new Map<string, TimelineEntry>(),
): Promise<Read> {
  const touched = new Set<string>();
  for (const id of changed ?? []) {
    const entry = entries.get(id);
    if (entry) touched.add(eventOf(entry));
    entries.delete(id);
  }
  await inTurns(await readTimeline(statePath, device, conversation, pace, changed), pace, (entry) => {
    entries.set(entry.id, entry);
    touched.add(eventOf(entry));
  });
  return { entries, touched };
}

/** The visible entries of each event that changed, and the totals of all. */
async function groupEntries({ entries, touched }: Read, data: ConversationData, pace: Pace) {
  const visible = new Set(data.relationships.map(({ id }) => id));
  const groups = new Map<string, TimelineEntry[]>();
  const relationships = new Set<string>();
  let [total, latest] = [0, 0];
  await inTurns(entries.values(), pace, (entry) => {
    if (!visible.has(entry.relationship_id)) return;
    total++;
    latest = Math.max(latest, relationshipTimestamp(entry).at ?? 0);
    relationships.add(entry.relationship_id);
    const event = eventOf(entry);
    if (!touched.has(event)) return;
    const group = groups.get(event);
    if (group) group.push(entry);
    else groups.set(event, [entry]);
  });
  return { groups, total, latest, relationships };
}

interface Placement {
  nodes: Placed[];
  steps: ConversationTimeline['activity']['steps'];
}

/** Puts the nodes of the changed events in the place of their former ones. */
async function placeNodes(
  groups: ReadonlyMap<string, TimelineEntry[]>,
  touched: ReadonlySet<string>,
  before: Kept | undefined,
  pace: Pace,
): Promise<Placement> {
  const placed = before?.placed.filter(({ node }) => !touched.has(eventOf(node.entries[0]!))) ?? [];
  const steps: Placement['steps'] = before?.timeline.activity.steps ?? new WeakMap();
  await inTurns(groups.values(), pace, (group) => {
    const nodes = relationshipTimeline(group.sort(timelineOrder));
    const activity = activityNodes(nodes);
    for (const entry of group) {
      const own = activity.steps.get(entry);
      if (own) steps.set(entry, own);
      else steps.delete(entry);
    }
    const active = new Map(activity.nodes.map((node) => [node.id, node]));
    for (const node of nodes) placed.push({ node, active: active.get(node.id) });
  });
  const nodes = await sorted(placed, pace, (a, b) => timelineOrder(a.node.entries[0]!, b.node.entries[0]!));
  return { nodes, steps };
}

async function lineUp({ nodes: placed, steps }: Placement, pace: Pace) {
  const nodes: TimelineNode[] = [];
  const active: TimelineNode[] = [];
  await inTurns(placed, pace, (place) => {
    nodes.push(place.node);
    if (place.active) active.push(place.active);
  });
  return { nodes, activity: { nodes: active, steps } };
}

/** A deletion hides its entries before it removes them. */
function isVisible({ timeline }: Kept, { relationships }: ConversationData): boolean {
  const visible = new Set(relationships.map(({ id }) => id));
  return [...timeline.relationships].every((id) => visible.has(id));
}

const eventOf = ({ event_id }: TimelineEntry) => event_id ?? '';

const keyOf = ({ statePath, device, conversation }: TimelineOwner) => JSON.stringify([statePath, device, conversation]);
