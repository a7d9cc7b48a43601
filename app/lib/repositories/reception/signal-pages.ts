import type { Database } from 'better-sqlite3';
import type { SignalRecord } from '../../contracts/reception/signals.js';
import { compareIds } from '../../domain/events/id-order.js';
import type { Pace } from '../../domain/pace.js';
import { createPace } from '../../host/pace.js';
import { statement } from '../storage/index.js';
import { isVisible, readInbox } from './signal-file.js';

export interface SignalQuery {
  /** 1 to 50. */
  limit: number;
  /** The last item of the page before: its time in Unix seconds and its public id. */
  cursor?: { time: number; id: string } | null;
  q?: string;
  platform?: string;
  target?: string;
  status?: string;
  /** Unix milliseconds. */
  fromMs?: number | null;
  untilMs?: number | null;
  /** Former links without a new one: feedback for them has failed. */
  lostLinks?: readonly string[];
}

interface SignalPage {
  rows: SignalRecord[];
  /** Of all pages. */
  total: number;
  more: boolean;
}

/** Those of the signals with these ids for which a stored event stands. */
type WithEvent = (ids: readonly string[]) => string[];

/** Most signals have a stored event soon after they came, and keep it: only the others are asked about again. */
interface Sifted {
  file: string;
  /** The last row that was looked at. Rows are never deleted. */
  row: number;
  /**
   * How far the first look has come, null once it is over. After years it is a long one, and many times faster in the
   * order in which the events' index has the ids.
   */
  id: string | null;
  withoutEvent: Map<string, number>;
}

const atOnce = 500;
const unsifted = (file: string): Sifted => ({ file, row: 0, id: '', withoutEvent: new Map() });
let kept = unsifted('');

/** Visible signals, newest first, without those that a stored event stands for. */
export async function readSignalEvents(
  file: string,
  query: SignalQuery,
  readAliases: <Result>(read: (withEvent: WithEvent) => Result) => Result,
): Promise<SignalPage> {
  if (kept.file !== file) kept = unsifted(file);
  const sifted = kept;
  const open = [...sifted.withoutEvent.keys()];
  const pace = createPace();
  for (;;) {
    const page = readInbox<SignalPage | null>(file, { rows: [], total: 0, more: false }, (db) => {
      const complete = readAliases((withEvent) => sift(db, sifted, open, withEvent, pace));
      return complete ? readPage(db, query, [...sifted.withoutEvent.values()]) : null;
    });
    if (page) return page;
    await pace.rest();
  }
}

/** False when it has to go on after a rest. */
function sift(db: Database, sifted: Sifted, open: string[], withEvent: WithEvent, pace: Pace): boolean {
  while (open.length > 0) {
    for (const id of withEvent(open.splice(-atOnce))) sifted.withoutEvent.delete(id);
    if (pace.due) return false;
  }
  const visible = statement<[number]>(db, `SELECT 1 FROM signal WHERE rowid = ? AND ${isVisible}`);
  for (;;) {
    const rows = nextRows(db, sifted);
    const known = new Set(withEvent(rows.map(({ id }) => id)));
    for (const { row, id } of rows) if (!known.has(id) && visible.get(row)) sifted.withoutEvent.set(id, row);
    const last = rows.at(-1);
    if (sifted.id !== null) sifted.id = last?.id ?? null;
    else if (last) sifted.row = last.row;
    else return true;
    if (pace.due) return false;
  }
}

interface SignalRow {
  row: number;
  id: string;
}

function nextRows(db: Database, sifted: Sifted): SignalRow[] {
  if (sifted.id === null) {
    const later = 'SELECT rowid AS row, id FROM signal WHERE rowid > ? ORDER BY rowid LIMIT ?';
    return statement<[number, number], SignalRow>(db, later).all(sifted.row, atOnce);
  }
  if (sifted.id === '')
    sifted.row = statement<[], number>(db, 'SELECT IFNULL(MAX(rowid), 0) FROM signal').pluck().get()!;
  const next = 'SELECT rowid AS row, id FROM signal WHERE id > ? ORDER BY id LIMIT ?';
  return statement<[string, number], SignalRow>(db, next).all(sifted.id, atOnce);
}

function readPage(db: Database, query: SignalQuery, signals: readonly number[]): SignalPage {
  const { limit, cursor, q, platform, target, status } = query;
  const conditions = ['signal.rowid IN (SELECT value FROM json_each(?))', isVisible];
  const values: unknown[] = [JSON.stringify(signals)];
  const where = (condition: string, ...given: unknown[]) => {
    conditions.push(condition);
    values.push(...given);
  };

  if (platform) where('source_connection.provider = ?', platform);
  const outcome = `CASE WHEN json_extract(payload, '$.former_binding_id') IN (SELECT value FROM json_each(?))
    THEN 'failed' ELSE json_extract(payload, '$.target_status') END`;
  const lost = JSON.stringify(query.lostLinks ?? []);
  if (target === 'openclaw') where(`${outcome} IS NOT NULL`, lost);
  else if (target) where('0');
  if (status) where(`${outcome} = ?`, lost, status);
  if (typeof query.fromMs === 'number') where('received_at >= ?', query.fromMs / 1000);
  if (typeof query.untilMs === 'number') where('received_at < ?', query.untilMs / 1000);
  if (q) {
    const term = q.toLowerCase();
    db.function('signal_text_matches', { deterministic: true }, (text) =>
      Number((text as string).toLowerCase().includes(term)),
    );
    const fields = ['title', 'repository', 'text', 'github_message', 'url'];
    const texts = fields.map((field) => `json_extract(payload, '$.${field}')`);
    where(`signal_text_matches(json_array(${texts.join()}, signal.id))`);
  }

  const matching = `SELECT signal.rowid AS row, signal.id, received_at AS time
    FROM signal JOIN source_connection ON source_connection.id = source_id WHERE ${conditions.join(' AND ')}`;
  const found = statement<unknown[], Found>(db, matching).all(...values);
  const later = cursor ? found.filter((signal) => isAfter(signal, cursor)) : found;
  later.sort((a, b) => b.time - a.time || compareIds(a.id, b.id));
  const one = statement<[number], { payload: string }>(db, 'SELECT payload FROM signal WHERE rowid = ?');
  const rows = later.slice(0, limit).map(({ row }) => JSON.parse(one.get(row)!.payload) as SignalRecord);
  return { rows, total: found.length, more: later.length > limit };
}

interface Found {
  row: number;
  id: string;
  time: number;
}

const isAfter = ({ id, time }: Found, cursor: NonNullable<SignalQuery['cursor']>): boolean =>
  time < cursor.time || (time === cursor.time && compareIds(`signal:${id}`, cursor.id) > 0);
