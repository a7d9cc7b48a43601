import type { Database } from 'better-sqlite3';
import type { Stored } from '../../data-contracts/index.js';
import { compareIds } from '../../domain/events/id-order.js';
import { createPace } from '../../host/pace.js';
import { registerSearch } from '../queries.js';
import { domainDB, get, meta, readSnapshot, statement } from '../storage/index.js';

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
export async function readEventPage(statePath: string, device: string, query: EventPageQuery): Promise<EventPage> {
  const { indexed, read } = conditionsOf(query);
  // Where the index doesn't decide, every payload is read: for a long history that takes seconds.
  if (read.length > 0) return readSnapshot(statePath, 'events', (db) => searchPage(db, statePath, device, query));
  return domainDB(statePath, 'events', (db) => {
    const page = startPage(db, device, query);
    const matching = ['device = :device', ...indexed].join(' AND ');
    const next = `SELECT id, page_order_ms AS "order" FROM events WHERE ${matching} AND ${afterPosition}
      ORDER BY page_order_ms, id`;
    const values = valuesOf(device, query);
    for (const key of statement<[object], Key>(db, next).iterate({ ...values, ...page.start })) {
      if (!page.add(key)) break;
    }
    const { total } = statement<[object], { total: number }>(
      db,
      `SELECT count(*) AS total FROM events WHERE ${matching}`,
    ).get(values)!;
    return { ...page.read(), total };
  });
}

const afterPosition = '(page_order_ms, id) > (:order, :id)';
const beginning: Key = { order: Number.MIN_SAFE_INTEGER, id: '' };

/** The total of the last search: it holds until something changes. */
let known = { search: '', total: 0 };

async function searchPage(db: Database, statePath: string, device: string, query: EventPageQuery): Promise<EventPage> {
  const { limit: _limit, cursor: _cursor, ...search } = query;
  const name = JSON.stringify([statePath, device, meta(db, device).revision, search]);
  const page = startPage(db, device, query);
  const { indexed, read } = conditionsOf(query);
  registerSearch(db);
  const portion = `SELECT id, page_order_ms AS "order", ${read.join(' AND ')} AS matches FROM events
    WHERE ${['device = :device', ...indexed, afterPosition].join(' AND ')} ORDER BY page_order_ms, id LIMIT 50`;
  const values = valuesOf(device, query);
  const pace = createPace();
  const counted = known.search === name;
  let total = counted ? known.total : 0;
  for (let position: Key | undefined = counted ? page.start : beginning; position;) {
    const { order, id }: Key = position;
    const keys = statement<[object], Key & { matches: 0 | 1 | null }>(db, portion).all({ ...values, order, id });
    let full = false;
    for (const key of keys) {
      if (!key.matches) continue;
      if (!counted) total++;
      full = !page.add(key);
      if (full && counted) break;
    }
    position = full && counted ? undefined : keys.at(-1);
    if (pace.due) await pace.rest();
  }
  known = { search: name, total };
  return { ...page.read(), total };
}

/** Takes the keys of matching events in the order of the index until the page is full. */
function startPage(db: Database, device: string, { limit, cursor }: EventPageQuery) {
  const legacy = (cursor && !canonicalId.test(cursor.id)) || hasForeignIds(db, device);
  const last: Key | null = cursor ? { order: -Math.round(cursor.time * 1000), id: cursor.id } : null;
  const ids: string[] = [];
  /** Older and imported ids may hold mixed case or accents, which the index orders by their bytes. */
  let moment: Key[] = [];
  const compare = legacy ? compareIds : (a: string, b: string) => (a < b ? -1 : Number(a > b));

  function take(): void {
    for (const { id, order } of moment.sort((a, b) => compareIds(a.id, b.id))) {
      const shown = last && (order < last.order || (order === last.order && compare(id, last.id) <= 0));
      if (!shown && ids.length <= limit) ids.push(id);
    }
    moment = [];
  }

  return {
    /** Nothing before it belongs to this page. */
    start: !last ? beginning : legacy ? { order: last.order, id: '' } : last,
    /** False: the page is full. */
    add(key: Key): boolean {
      if (!legacy || moment[0]?.order !== key.order) take();
      moment.push(key);
      return ids.length <= limit;
    },
    read(): Omit<EventPage, 'total'> {
      take();
      return { rows: ids.slice(0, limit).map((id) => get(db, 'events', device, id)!), more: ids.length > limit };
    },
  };
}

function hasForeignIds(db: Database, device: string): boolean {
  const foreign = 'SELECT 1 FROM events WHERE device = ? AND legacy_sort_id = 1 LIMIT 1';
  return statement(db, foreign).get(device) !== undefined;
}

/** What the index decides, and what only the payload tells. */
function conditionsOf({ platform, fromMs, untilMs, target, status, q }: EventPageQuery) {
  const given = (value: unknown, condition: string) => (value || value === 0 ? [condition] : []);
  const someTarget = (member: string, name: string) => `EXISTS (
    SELECT 1 FROM json_each(payload, '$.targets') WHERE json_extract(value, '$.${member}') = :${name})`;
  return {
    indexed: [
      ...given(platform, 'page_platform = :platform'),
      ...given(fromMs, 'page_order_ms <= :from'),
      ...given(untilMs, 'page_order_ms > :until'),
    ],
    read: [
      ...given(target, someTarget('target_type', 'target')),
      ...given(status, someTarget('status', 'status')),
      ...given(q, `holds_text(json_extract(payload, '$.title', '$.text', '$.id', '$.repo'), :q)`),
    ],
  };
}

const valuesOf = (device: string, { platform, fromMs, untilMs, target, status, q }: EventPageQuery) => ({
  device,
  platform,
  target,
  status,
  from: -(fromMs ?? 0),
  until: -(untilMs ?? 0),
  q: q?.toLowerCase(),
});
