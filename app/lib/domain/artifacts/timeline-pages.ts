/*
 * Turns grouped nodes into the pages that are handed out, and finds the entry to which an event
 * leads. `activityNodes` first moves deliveries and replies to the feedback that caused them and
 * drops nodes that need no attention. `cutPage` then picks the full or the reduced list and cuts a
 * page from it, and `timelinePage` flattens that page into entries with their node id and, in the
 * activity view, the history of their feedback.
 */
import type {
  EventLink,
  FeedbackHistory,
  ProcessingStep,
  TimelineEntry,
  TimelineNode,
  TimelinePage,
  TimelineView,
} from '../../contracts/artifacts/relationship-views.js';
import { Failure } from '../../contracts/failure.js';
import { linkedEventID, observationOrder, relationshipTimestamp, sameState } from './relationship-timeline.js';

export interface ActivityNodes<Entry extends TimelineEntry = TimelineEntry> {
  /** The nodes that need attention, without the processing of their feedback. */
  nodes: TimelineNode<Entry>[];
  /** What became of each feedback. */
  steps: { get(feedback: Entry): Entry[] | undefined };
}

export function activityNodes<Entry extends TimelineEntry>(
  nodes: readonly TimelineNode<Entry>[],
): ActivityNodes<Entry> {
  const owners = feedbackOwners(nodes.flatMap(({ entries }) => entries));
  const steps = new Map<Entry, Entry[]>();
  for (const [step, feedback] of owners) {
    const known = steps.get(feedback);
    if (known) known.push(step);
    else steps.set(feedback, [step]);
  }
  const visible = nodes.flatMap(({ id, entries }) => {
    // A node may lose some of its entries to a feedback and keep the rest. It also keeps its id,
    // even if the entry it was named after has left.
    const left = entries.filter((entry) => !owners.has(entry));
    return left.some(isActivity) ? [{ id, entries: left }] : [];
  });
  return { nodes: visible, steps };
}

/** The feedback that a delivery or a reply belongs to, where there is exactly one. */
function feedbackOwners<Entry extends TimelineEntry>(entries: readonly Entry[]): Map<Entry, Entry> {
  const feedback = new Map<string, Entry>();
  for (const entry of entries) if (entry.kind === 'feedback') feedback.set(entry.id, entry);
  const owners = new Map<Entry, Entry>();
  // Owners by delivery id, filled by the first loop and read by the second. Replies name
  // deliveries, not feedback, so the deliveries have to be settled first.
  const deliveries = new Map<string, Entry>();
  const attach = (entry: Entry, owner: Entry | undefined): boolean => {
    // A missing owner fails the first comparison, so callers may pass the result of a lookup as it
    // is.
    const together =
      owner?.conversation_id === entry.conversation_id && owner.relationship_id === entry.relationship_id;
    if (together) owners.set(entry, owner);
    return together;
  };
  for (const entry of entries) {
    if (entry.kind !== 'delivery' || entry.caused_by.length !== 1) continue;
    const owner = feedback.get(entry.caused_by[0]!);
    // With no owner and no event id both sides are undefined and equal; `attach` then refuses.
    if (owner?.event_id === entry.event_id && attach(entry, owner)) deliveries.set(entry.id, owner!);
  }
  for (const entry of entries) {
    if (entry.kind !== 'reply' || entry.status !== 'confirmed') continue;
    // A cause without a settled delivery maps to undefined and counts as a member of its own. A
    // reply to 'd0' and to an unknown delivery therefore has two causes and stays unattached.
    const causes = new Set(entry.caused_by.map((cause) => deliveries.get(cause)));
    if (causes.size === 1) attach(entry, [...causes][0]);
  }
  return owners;
}

/**
 * Any status that isn't listed, such as 'failed', keeps a delivery visible.
 */
const quietDeliveries = new Set<unknown>(['pending', 'running', 'done', 'sent', 'skipped']);
const quietKinds = new Set(['reply_complete', 'verified', 'disable_requested']);

/**
 * An error shows an entry whatever its kind or status, so it is asked first.
 */
function isActivity({ kind, status, error }: TimelineEntry): boolean {
  if (error) return true;
  if (kind === 'delivery') return !quietDeliveries.has(status);
  return kind === 'reply' ? status !== 'pending' : !quietKinds.has(kind);
}

export interface PageQuery {
  offset: number;
  limit: number;
  /** Shows the page with this entry, whatever the offset. */
  entry_id?: string;
  timeline_view?: TimelineView;
}

/** The nodes of one page, with what became of the feedback in them. */
interface PageCut<Entry extends TimelineEntry> extends Omit<TimelinePage, 'entries'> {
  nodes: readonly TimelineNode<Entry>[];
  /** Empty when everything is shown anyway. */
  steps: ReadonlyMap<Entry, Entry[]>;
}

export function cutPage<Entry extends TimelineEntry>(
  nodes: readonly TimelineNode<Entry>[],
  activity: ActivityNodes<Entry>,
  { offset, limit, entry_id, timeline_view = 'all' }: PageQuery,
): PageCut<Entry> {
  // Index of the node that contains the wanted entry, or -1. The entry needn't be the first of its
  // node.
  const holder = (list: readonly TimelineNode<Entry>[]) =>
    list.findIndex(({ entries }) => entries.some(({ id }) => id === entry_id));
  let shown = timeline_view === 'activity' ? activity.nodes : nodes;
  let start = offset;
  if (entry_id !== undefined) {
    let index = holder(shown);
    // The wanted entry may be hidden in the activity view. `shown` is switched along with the
    // search, because the comparisons with `nodes` below decide from it which view is reported and
    // whether steps are added.
    if (index < 0 && shown !== nodes) index = holder((shown = nodes));
    if (index < 0) throw new Failure('relationship_entry_not_found');
    // Goes back to the start of the page: index 45 with a limit of 30 gives 30. The limit has to
    // be above zero.
    start = index - (index % limit);
  }
  const page = shown.slice(start, start + limit);
  const feedback = shown === nodes ? [] : page.flatMap(({ entries }) => entries);
  // With 65 nodes and a limit of 30, offset 60 gives previous 30 and next null. An offset of 7
  // gives previous 0, as the start never goes below zero.
  return {
    timeline_view: shown === nodes ? 'all' : 'activity',
    node_total: shown.length,
    nodes: page,
    steps: new Map(
      feedback.flatMap((entry) => {
        const steps = activity.steps.get(entry);
        return steps ? [[entry, steps]] : [];
      }),
    ),
    previous: start > 0 ? Math.max(0, start - limit) : null,
    next: start + limit < shown.length ? start + limit : null,
  };
}

/** The page as it is handed out: each entry names its node, and feedback tells what became of it. */
export function timelinePage<Entry extends TimelineEntry>(
  { nodes, steps, ...page }: PageCut<Entry>,
  compact = false,
): TimelinePage<Entry> {
  // The node id is spread last, so it replaces one that the entry already had.
  // `relationshipTimeline` uses it to rebuild the same nodes from a page.
  const entries = nodes.flatMap(({ id, entries }) =>
    entries.map((entry) => ({
      ...entry,
      ...feedbackHistory(steps.get(entry) ?? [], compact),
      timeline_node_id: id,
    })),
  );
  return { ...page, entries };
}

function feedbackHistory(steps: readonly TimelineEntry[], compact: boolean): FeedbackHistory {
  if (steps.length === 0) return {};
  const latest = new Map<string, TimelineEntry>();
  const kept: TimelineEntry[] = [];
  // Sorts a copy, since the steps belong to the caller. The comparison below needs them in the
  // order of capture.
  for (const step of [...steps].sort(observationOrder)) {
    const key = JSON.stringify([step.kind, step.source.id, step.native_id]);
    const before = latest.get(key);
    // Drops a step that repeats the one before it for the same task: 'running', 'running', 'done'
    // keeps the first and the third. A recorded change is kept even if the state looks the same.
    if (before && !step.recorded_change && sameState(before, step)) continue;
    latest.set(key, step);
    kept.push(step);
  }
  // One outcome for the last kept step of each key, without duplicates; steps with no status at
  // all are filtered out below.
  const outcomes = new Set(Array.from(latest.values(), ({ current_status, status }) => current_status || status || ''));
  const replies = kept.filter(({ kind }) => kind === 'reply');
  return {
    ...(compact
      ? { verified_replies: replies.map(({ id, native_id, ...entry }) => ({ id, at: atOf(entry), native_id })) }
      : { processing_history: kept.map(processingStep) }),
    outcomes: [...outcomes].filter(Boolean),
  };
}

const atOf = (entry: Parameters<typeof relationshipTimestamp>[0]) => relationshipTimestamp(entry).at;

function processingStep(entry: TimelineEntry): ProcessingStep {
  const { id, kind, status, current_status, error, attempts, wait_reason, skip_reason, failure_cause, batch_id } =
    entry;
  return {
    id,
    kind,
    status,
    current_status,
    error,
    attempts,
    wait_reason,
    skip_reason,
    failure_cause,
    batch_id,
    at: atOf(entry),
  };
}

type Place = Pick<TimelineEntry, 'id' | 'kind' | 'event_id' | 'conversation_id'>;

/** The entry that shows an event. In several conversations at once there is none, unless one is preferred. */
export function eventTimelineLink(entries: readonly Place[], eventId: string, preferred?: string): EventLink | null {
  // Replies yield no event id here, so only feedback and deliveries can match.
  const matches = entries.filter((entry) => linkedEventID(entry) === eventId);
  // Also false when nothing matched, as the set is then empty.
  const inOne = new Set(matches.map(({ conversation_id }) => conversation_id)).size === 1;
  // A preferred id skips the check for one conversation, but it still has to be among the matches.
  // Otherwise feedback goes before an earlier delivery.
  const target =
    preferred === undefined
      ? inOne && (matches.find(({ kind }) => kind === 'feedback') ?? matches[0])
      : matches.find(({ id }) => id === preferred);
  return target ? { conversation_id: target.conversation_id, entry_id: target.id } : null;
}
