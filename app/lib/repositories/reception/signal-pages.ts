import type { Database } from 'better-sqlite3';
import type { SignalRecord } from '../../contracts/reception/signals.js';
import { compareIds } from '../../domain/events/id-order.js';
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
}

interface SignalPage {
  rows: SignalRecord[];
  /** Of all pages. */
  total: number;
  more: boolean;
}

/** Whether a stored event stands for the signal with this id. */
type HasAlias = (id: string) => boolean;

/** Visible signals, newest first, without those that a stored event stands for. */
export function readSignalEvents(
  file: string,
  query: SignalQuery,
  readAliases: (read: (hasAlias: HasAlias) => SignalPage) => SignalPage,
): SignalPage {
  return readInbox(file, { rows: [], total: 0, more: false }, (db) =>
    readAliases((hasAlias) => readUniqueSignals(db, query, hasAlias)),
  );
}

function readUniqueSignals(db: Database, query: SignalQuery, hasAlias: HasAlias): SignalPage {
  const { limit, cursor, q, platform, target, status } = query;
  const conditions = [isVisible];
  const values: unknown[] = [];
  const where = (condition: string, ...given: unknown[]) => {
    conditions.push(condition);
    values.push(...given);
  };
  const define = (name: string, test: (text: string) => boolean) =>
    db.function(name, { deterministic: true }, (text) => Number(test(text as string)));

  if (platform) where('source_connection.provider = ?', platform);
  if (target) where(target === 'openclaw' ? `json_extract(payload, '$.target_status') IS NOT NULL` : '0');
  if (status) where(`json_extract(payload, '$.target_status') = ?`, status);
  if (typeof query.fromMs === 'number') where('received_at >= ?', query.fromMs / 1000);
  if (typeof query.untilMs === 'number') where('received_at < ?', query.untilMs / 1000);
  if (q) {
    const term = q.toLowerCase();
    define('signal_text_matches', (fields) => fields.toLowerCase().includes(term));
    const fields = ['title', 'repository', 'text', 'github_message', 'url'];
    const texts = fields.map((field) => `json_extract(payload, '$.${field}')`);
    where(`signal_text_matches(json_array(${texts.join()}, signal.id))`);
  }
  define('signal_has_event', hasAlias);
  where('signal_has_event(signal.id) = 0');

  const from = 'FROM signal JOIN source_connection ON source_connection.id = source_id';
  const matching = () => `${from} WHERE ${conditions.join(' AND ')}`;
  const { total } = statement<unknown[], { total: number }>(db, `SELECT count(*) AS total ${matching()}`).get(
    ...values,
  )!;
  if (cursor) {
    define('signal_after_cursor', (id) => compareIds(`signal:${id}`, cursor.id) > 0);
    const after = '(received_at < ? OR (received_at = ? AND signal_after_cursor(signal.id)))';
    where(after, cursor.time, cursor.time);
  }
  const page = `SELECT payload ${matching()} ORDER BY received_at DESC, signal.id LIMIT ?`;
  const found = statement<unknown[], { payload: string }>(db, page).all(...values, limit + 1);
  const rows = found.slice(0, limit).map(({ payload }) => JSON.parse(payload) as SignalRecord);
  return { rows, total, more: found.length > limit };
}
