import type { Database } from 'better-sqlite3';
import type { Stored } from '../../data-contracts/index.js';
import { compareIds } from '../../domain/events/id-order.js';
import { registerSearch } from '../queries.js';
import { get, statement } from '../storage/index.js';

export interface EventPageQuery {
  /** 1 to 50. */
  limit: number;
  /** The last item of the page before: its time in Unix seconds. */
  cursor?: { time: number; id: string } | null;
  platform?: string;
  fromMs?: number | null;
  /** Exclusive. */
  untilMs?: number | null;
  /** The type and the status that some delivery target has. */
  target?: string;
  status?: string;
  q?: string;
}

export interface EventPage {
  rows: Stored<'events'>[];
  /** All that match, wherever the page is. */
  total: number;
  more: boolean;
}

interface Key {
  id: string;
  order: number;
}

const canonicalId = /^(?:event:v1:[0-9a-f]{64}|signal:[0-9a-f]{32})$/;

/** One page of the device's events, newest first. */
export function readEventPage(db: Database, device: string, query: EventPageQuery): EventPage {
  const { limit, cursor } = query;
  const { conditions, values, readsPayload } = filters(db, query);
  const matching = `SELECT id, page_order_ms FROM events WHERE ${['device = :device', ...conditions].join(' AND ')}`;
  const legacy = (cursor && !canonicalId.test(cursor.id)) || hasForeignIds(db, device);
  const position = !cursor ? '' : legacy ? 'WHERE page_order_ms >= :at' : 'WHERE (page_order_ms, id) > (:at, :after)';
  const at = cursor ? -Math.round(cursor.time * 1000) : 0;
  // Where the index doesn't decide, every payload is read: once for the total and the page together.
  const keys = statement<[object], Key & { total: number }>(
    db,
    `WITH matching AS ${readsPayload ? 'MATERIALIZED' : 'NOT MATERIALIZED'} (${matching})
     SELECT id, page_order_ms AS "order", (SELECT count(*) FROM matching) AS total
     FROM matching ${position} ORDER BY page_order_ms, id ${legacy ? '' : 'LIMIT :limit'}`,
  );
  const given = {
    ...{ device, ...values },
    ...(cursor && { at, ...(!legacy && { after: cursor.id }) }),
    ...(!legacy && { limit: limit + 1 }),
  };
  let total: number | undefined;
  function* found() {
    for (const key of keys.iterate(given)) {
      total = key.total;
      yield key;
    }
  }
  const ids = legacy
    ? legacyPageKeys(found(), limit, cursor ? { order: at, id: cursor.id } : null)
    : Array.from(found(), ({ id }) => id);
  if (total === undefined && cursor) {
    total = statement<[object], { total: number }>(db, `SELECT count(*) AS total FROM (${matching})`).get({
      device,
      ...values,
    })!.total;
  }
  return {
    rows: ids.slice(0, limit).map((id) => get(db, 'events', device, id)!),
    total: total ?? 0,
    more: ids.length > limit,
  };
}

function hasForeignIds(db: Database, device: string): boolean {
  const foreign = 'SELECT 1 FROM events WHERE device = ? AND legacy_sort_id = 1 LIMIT 1';
  return statement(db, foreign).get(device) !== undefined;
}

function filters(db: Database, { platform, fromMs, untilMs, target, status, q }: EventPageQuery) {
  const conditions: string[] = [];
  const values: Record<string, unknown> = {};
  const add = (name: string, value: unknown, condition: string) => {
    conditions.push(condition);
    values[name] = value;
  };
  if (platform) add('platform', platform, 'page_platform = :platform');
  if (fromMs !== undefined && fromMs !== null) add('from', -fromMs, 'page_order_ms <= :from');
  if (untilMs !== undefined && untilMs !== null) add('until', -untilMs, 'page_order_ms > :until');
  const indexed = conditions.length;
  const someTarget = (member: string) => `EXISTS (
    SELECT 1 FROM json_each(payload, '$.targets') WHERE json_extract(value, '$.${member}') = :${member})`;
  if (target) add('target_type', target, someTarget('target_type'));
  if (status) add('status', status, someTarget('status'));
  if (q) {
    add('q', q.toLowerCase(), `holds_text(json_extract(payload, '$.title', '$.text', '$.id', '$.repo'), :q)`);
    registerSearch(db);
  }
  return { conditions, values, readsPayload: conditions.length > indexed };
}

/**
 * Older and imported ids may hold mixed case or accents, which the index orders by their bytes.
 * Only the ids of one moment are held at a time.
 */
function legacyPageKeys(keys: Iterable<Key>, limit: number, cursor: Key | null): string[] {
  const ids: string[] = [];
  let moment: Key[] = [];
  const take = () => {
    for (const { id, order } of moment.sort((a, b) => compareIds(a.id, b.id))) {
      const shown = cursor?.order === order && compareIds(id, cursor.id) <= 0;
      if (!shown && ids.length <= limit) ids.push(id);
    }
    moment = [];
  };
  for (const key of keys) {
    if (moment.length > 0 && moment[0]!.order !== key.order) {
      take();
      if (ids.length > limit) return ids;
    }
    moment.push(key);
  }
  take();
  return ids;
}
