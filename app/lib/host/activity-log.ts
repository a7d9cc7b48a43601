/*
 * Appends diagnostic records as JSON lines under a folder's `logs` and keeps their age and size
 * bounded. A call reads the folder and the secrets at once, then its task goes through the
 * logger's one queue, which pruning and clearing share. A write makes the folder, prunes it if an
 * hour has passed since the last time, turns the entry into one scrubbed line and appends it,
 * moving the files one name on when the current one is full. `pruneLogs` itself knows nothing of
 * the queue, so a direct caller has to keep it apart from writes.
 */
import { appendFile, mkdir, readFile, rename, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Logger } from '../contracts/log.js';
import type { Now } from '../contracts/time.js';
import { str } from '../domain/facts.js';
import { parseJSON } from '../domain/json.js';
import { scrub } from '../domain/scrub.js';
import { createSerialQueue } from '../domain/serial-queue.js';
import { sizeOf, unlessMissing } from './files.js';

export const logDays = 7;
/** All log files together. */
export const logLimit = 20 * 1024 * 1024;

/**
 * Four files of 5 MiB each make up the 20 MiB of `logLimit`.
 */
const fileLimit = logLimit / 4;
const lineLimit = 64 * 1024;
const day = 86_400_000;
const hour = 3_600_000;
const current = 'activity.ndjson';
/** Newest first. */
const names = [current, `${current}.1`, `${current}.2`, `${current}.3`];
export const logFiles = (root: string) => names.map((name) => join(root, 'logs', name));

export type Secrets = readonly (string | null | undefined)[];

/** Both arguments are asked at every call: an account brings its own folder and its own secrets. */
export function createLogger(root: () => string, secrets: () => Secrets, now: Now = Date.now): Logger {
  const queue = createSerialQueue();
  const pruned = new Map<string, number>();

  const prune = async (folder: string) => {
    // Noted before the work, so that a folder whose pruning fails is tried again after an hour and
    // not at every write.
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
    // Read before the task waits its turn: if the account changes meanwhile, the entry still goes
    // to its own folder and is scrubbed of its own secrets.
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
  // Without an `exit_code` the number is NaN, which isn't above 0, so the record stays at `info`.
  const failed = Boolean(details.error) || Number(details.exit_code) > 0;
  const level = failed ? 'error' : 'info';
  // Details are spread last, so one named `time` or `level` replaces the value set here. JSON
  // escapes line breaks inside values, which keeps a record on one line, as pruning expects.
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
  const files = logFiles(root);
  // Starts at the old end: `.2` replaces `.3`, then `.1` becomes `.2`, then the current file
  // becomes `.1`. In the other direction each step would overwrite the file that the next one has
  // to move.
  for (let index = files.length - 1; index > 0; index--) {
    await unlessMissing(rename(files[index - 1]!, files[index]!));
  }
}

/** Removes what is older than `logDays` and, from the oldest on, what exceeds `logLimit`. */
export async function pruneLogs(root: string, now: number): Promise<void> {
  const files = logFiles(root);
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
    await writeFile(clean, text, { mode: 0o600, flush: true });
    // The new text is complete and flushed before it takes the old name, so an interruption leaves
    // one whole version or the other.
    await rename(clean, file);
  } finally {
    await rm(clean, { force: true });
  }
}

function isOlder(text: string, since: number): boolean {
  const record: unknown = parseJSON(text);
  // NaN fails every comparison, so a record without a readable time counts as old and goes. A line
  // for which `parseJSON` gives undefined stays until its whole file is removed.
  return record !== undefined && !(timeOf(record) >= since);
}

/** NaN where a line of the log tells none. */
export const timeOf = (record: any): number => Date.parse(str(record?.time));

async function keepEnd(file: string): Promise<void> {
  const content = await readFile(file);
  // Needs a file longer than `logLimit`. With 21 MiB the search starts 1 MiB in, and what follows
  // the first line break there is kept, so no line is cut in half. Without a break the file is
  // emptied.
  const newline = content.indexOf('\n', content.length - logLimit);
  await writeFile(file, newline < 0 ? '' : content.subarray(newline + 1), { mode: 0o600 });
}
