import type { ShownEvent } from '../../../app/lib/contracts/artifacts/event-views.js';

export interface RecentItem extends ShownEvent {
  id: string;
  /** The title is the event's own, not that of its kind. */
  detailed?: boolean;
}

const shown = 5;
const unnamedEvent = '外部事件';

/** Adds what has newly arrived to what is known, keeping the richer text and the earlier time of each item. */
export function mergeRecentFeedback(base: readonly RecentItem[], incoming: readonly RecentItem[]): RecentItem[] {
  const items = new Map(base.map((item) => [item.id, item]));
  for (const item of incoming) {
    const known = items.get(item.id);
    items.set(item.id, known ? merged(known, item) : item);
  }
  return sortRecent([...items.values()]);
}

/** The newest five, each once. */
export function sortRecent(items: readonly RecentItem[]): RecentItem[] {
  const seen = new Set<unknown>();
  return [...items]
    .sort((a, b) => feedbackTime(b) - feedbackTime(a) || compareText(String(a.id), String(b.id)))
    .filter(({ id }) => !seen.has(id) && seen.add(id))
    .slice(0, shown);
}

function merged(known: RecentItem, item: RecentItem): RecentItem {
  const retitled = (!isDetailed(known) && item.detailed) || known.title === unnamedEvent;
  const earlier =
    item.created_at && (!known.created_at || milliseconds(item.created_at) < milliseconds(known.created_at));
  return {
    ...known,
    ...(retitled && { title: item.title, generated_title: item.generated_title }),
    detailed: isDetailed(known) || isDetailed(item),
    repo: known.repo || item.repo,
    object: known.object?.title ? known.object : item.object || known.object,
    created_at: earlier ? item.created_at : known.created_at,
  };
}

const isDetailed = (item: RecentItem) => Boolean(item.detailed || item.event_items?.length);

const feedbackTime = (item: RecentItem) => milliseconds(item.created_at || item.received_at || item.updated_at);

/** Services write seconds, milliseconds or a date text. */
function milliseconds(value: unknown): number {
  if (typeof value === 'number') return value < 1e12 ? value * 1000 : value;
  return Date.parse(String(value)) || 0;
}

const compareText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
