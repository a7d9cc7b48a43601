import type { LogPage, LogQuery, LogRecord } from '../contracts/desktop/diagnostics.js';
import { Failure } from '../contracts/failure.js';
import { str } from '../domain/facts.js';
import { isRecord, parseJSON } from '../domain/json.js';
import { inTurns } from '../domain/pace.js';
import { scrub } from '../domain/scrub.js';
import { logDays, logFiles, timeOf, type Secrets } from './activity-log.js';
import { readIfPresent } from './files.js';
import { createPace } from './pace.js';

const day = 86_400_000;
const pageSize = 30;

export interface LogQueryResult extends Omit<LogPage, 'pageToken'> {
  /** All matching records as JSON lines. */
  data: string;
}

export async function queryLogs(
  root: string,
  query: LogQuery,
  secrets: Secrets,
  now = Date.now(),
): Promise<LogQueryResult> {
  const page = query.page ?? 0;
  if (!Number.isInteger(page) || page < 0 || page > 100_000) throw new Failure('invalid_log_query');

  const found: { record: LogRecord; text: string }[] = [];
  // Twenty megabytes take a while; the application goes on meanwhile.
  await inTurns(await readLines(root), createPace(), (line) => {
    const stored: unknown = parseJSON(line);
    if (!isRecord(stored) || timeOf(stored) < now - logDays * day) return;
    const record = scrub(stored as LogRecord, secrets);
    if (matches(record, query)) found.push({ record, text: JSON.stringify(record) });
  });
  // A stable sort: records of the same moment stay newest first.
  found.sort((a, b) => compare(str(b.record.time), str(a.record.time)));

  const shown = found.slice(page * pageSize, (page + 1) * pageSize);
  const data = found.map(({ text }) => text).join('\n');
  return {
    items: shown.map(({ record }) => record),
    total: found.length,
    pageBytes: Buffer.byteLength(shown.map(({ text }) => text).join('\n')),
    bytes: Buffer.byteLength(data),
    data,
  };
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

function matches(record: LogRecord, { level, module, task, exactTask, from, to }: LogQuery): boolean {
  const taskId = str(record.task_id);
  if (level && record.level !== level) return false;
  if (module && !str(record.module).includes(module)) return false;
  if (task && !(exactTask ? taskId === task : taskId.includes(task))) return false;
  if (from && timeOf(record) < Date.parse(from)) return false;
  return !(to && timeOf(record) >= Date.parse(to) + day);
}

/** Newest first. */
async function readLines(root: string): Promise<string[]> {
  const contents = await Promise.all(logFiles(root).map(readIfPresent));
  return contents.flatMap((content) => (content ?? '').split('\n').filter(Boolean).reverse());
}
