import { appendFile, mkdir, readFile, readdir, rename, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LogPage, LogQuery, LogRecord } from '../contracts/desktop/diagnostics.js';
import { Failure, systemCode } from '../contracts/failure.js';
import type { Logger } from '../contracts/log.js';
import type { Now } from '../contracts/time.js';
import { scrub } from '../domain/scrub.js';
import { createSerialQueue } from '../domain/serial-queue.js';

export const logDays = 7;
/** All log files together. */
export const logLimit = 20 * 1024 * 1024;
export const logPageSize = 30;

const fileLimit = logLimit / 4;
const lineLimit = 64 * 1024;
const day = 86_400_000;
const hour = 3_600_000;
const current = 'activity.ndjson';
/** Newest first. */
const names = [current, `${current}.1`, `${current}.2`, `${current}.3`];

export type Secrets = readonly (string | null | undefined)[];

/** Both arguments are asked at every call: an account brings its own folder and its own secrets. */
export function createLogger(root: () => string, secrets: () => Secrets, now: Now = Date.now): Logger {
  const queue = createSerialQueue();
  const pruned = new Map<string, number>();

  const prune = async (folder: string) => {
    pruned.set(folder, now());
    await pruneLogs(folder, now());
  };

  const write = async (folder: string, known: Secrets, entry: Entry) => {
    await mkdir(join(folder, 'logs'), { recursive: true, mode: 0o700 });
    // A log that can't be tidied can still be written.
    if (now() - (pruned.get(folder) ?? -Infinity) > hour) await prune(folder).catch(() => undefined);
    await append(folder, line(entry, known, now()));
  };

  /** Most callers don't wait for the log, so a failure must not go unhandled. */
  const queued = (task: (folder: string, known: Secrets) => Promise<void>) => {
    const [folder, known] = [root(), secrets()];
    const done = queue.add(() => task(folder, known));
    done.catch(() => undefined);
    return done;
  };

  return Object.assign(
    (module: string, message: string, details: Record<string, unknown> = {}) =>
      queued((folder, known) => write(folder, known, { module, message, details })),
    {
      prune: () => queued(prune),
      idle: queue.idle,
      clear: () =>
        queued(async (folder) => {
          pruned.delete(folder);
          await rm(join(folder, 'logs'), { recursive: true, force: true });
        }),
    },
  );
}

interface Entry {
  module: string;
  message: string;
  details: Record<string, unknown>;
}

function line({ module, message, details }: Entry, secrets: Secrets, at: number): string {
  const failed = Boolean(details.error) || Number(details.exit_code) > 0;
  const level = failed ? 'error' : 'info';
  const record = scrub({ time: new Date(at).toISOString(), level, module, message, ...details }, secrets);
  const text = `${JSON.stringify(record)}\n`;
  if (Buffer.byteLength(text) <= lineLimit) return text;
  const stub = { time: record.time, level: record.level, module: record.module.slice(0, 80) };
  return `${JSON.stringify({ ...stub, message: '诊断记录过长，已省略内容', truncated: true })}\n`;
}

async function append(root: string, text: string): Promise<void> {
  const file = join(root, 'logs', current);
  let size = await sizeOf(file);
  if (size + Buffer.byteLength(text) > fileLimit) {
    await rotate(root);
    size = 0;
  }
  try {
    await appendFile(file, text, { mode: 0o600 });
  } catch (error) {
    // A full disk may have taken half the line; the next one must not continue it.
    await truncate(file, size).catch(() => undefined);
    throw error;
  }
}

async function rotate(root: string): Promise<void> {
  for (let index = names.length - 1; index > 0; index--) {
    await unlessMissing(rename(join(root, 'logs', names[index - 1]!), join(root, 'logs', names[index]!)));
  }
}

/** Removes what is older than `logDays` and, from the oldest on, what exceeds `logLimit`. */
export async function pruneLogs(root: string, now: number): Promise<void> {
  const files = names.map((name) => join(root, 'logs', name));
  for (const file of files) await dropOldLines(file, now - logDays * day);

  const sizes = await Promise.all(files.map(sizeOf));
  let sum = sizes.reduce((total, size) => total + size, 0);
  for (let index = files.length - 1; index > 0 && sum > logLimit; index--) {
    await rm(files[index]!, { force: true });
    sum -= sizes[index]!;
  }
  if (sum > logLimit) await keepEnd(files[0]!);
}

async function dropOldLines(file: string, since: number): Promise<void> {
  const found = await unlessMissing(stat(file));
  if (!found) return;
  if (found.mtimeMs < since) return rm(file, { force: true });
  const content = await readFile(file, 'utf8');
  const kept = content.split('\n').filter((text) => text && !isOlder(text, since));
  const text = kept.map((entry) => `${entry}\n`).join('');
  if (text === content) return;
  const clean = `${file}.clean`;
  try {
    await writeFile(clean, text, { mode: 0o600 });
    await rename(clean, file);
  } finally {
    await rm(clean, { force: true });
  }
}

function isOlder(text: string, since: number): boolean {
  const record = parseLine(text);
  return record !== undefined && !(timeOf(record) >= since);
}

async function keepEnd(file: string): Promise<void> {
  const content = await readFile(file);
  const newline = content.indexOf('\n', content.length - logLimit);
  await writeFile(file, newline < 0 ? '' : content.subarray(newline + 1), { mode: 0o600 });
}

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
  for (const [index, line] of (await readLines(root)).entries()) {
    // Twenty megabytes take a while; the application goes on meanwhile.
    if (index % 1000 === 999) await new Promise((done) => setImmediate(done));
    const stored = parseLine(line);
    if (!isRecord(stored) || timeOf(stored) < now - logDays * day) continue;
    const record = scrub(stored, secrets);
    if (matches(record, query)) found.push({ record, text: JSON.stringify(record) });
  }
  // A stable sort: records of the same moment stay newest first.
  found.sort((a, b) => compare(textOf(b.record.time), textOf(a.record.time)));

  const shown = found.slice(page * logPageSize, (page + 1) * logPageSize);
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
  const taskId = textOf(record.task_id);
  if (level && record.level !== level) return false;
  if (module && !textOf(record.module).includes(module)) return false;
  if (task && !(exactTask ? taskId === task : taskId.includes(task))) return false;
  if (from && timeOf(record) < Date.parse(from)) return false;
  return !(to && timeOf(record) >= Date.parse(to) + day);
}

/** Newest first. */
async function readLines(root: string): Promise<string[]> {
  const contents = await Promise.all(names.map((name) => unlessMissing(readFile(join(root, 'logs', name), 'utf8'))));
  return contents.flatMap((content) => (content ?? '').split('\n').filter(Boolean).reverse());
}

/** `undefined` for a line that is no JSON. */
function parseLine(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return undefined;
  }
}

const isRecord = (value: unknown): value is LogRecord =>
  value !== null && typeof value === 'object' && !Array.isArray(value);

const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');

const timeOf = (record: unknown) => (isRecord(record) ? Date.parse(textOf(record.time)) : NaN);

/** The regular files below a folder, at any depth. */
export async function directoryBytes(folder: string): Promise<number> {
  const entries = (await unlessMissing(readdir(folder, { withFileTypes: true }))) ?? [];
  const sizes = await Promise.all(
    entries.map(async (entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return directoryBytes(path);
      return entry.isFile() ? sizeOf(path) : 0;
    }),
  );
  return sizes.reduce((sum, size) => sum + size, 0);
}

async function sizeOf(file: string): Promise<number> {
  return (await unlessMissing(stat(file)))?.size ?? 0;
}

/** Files come and go while others write. */
async function unlessMissing<Result>(reading: Promise<Result>): Promise<Result | undefined> {
  try {
    return await reading;
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
