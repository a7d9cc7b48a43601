import { constants, type Stats } from 'node:fs';
import { mkdir, mkdtemp, open, rm, rmdir, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Failure, systemCode } from '../../../contracts/failure.js';
import { atomicFile, unlessMissing } from '../../files.js';

const largest = 1_048_576;
const othersMay = 0o077;

const invalid = (cause?: unknown) => new Failure('runtime_private_file_invalid', { cause });

/** A link, or a file that others may change, could say anything. */
export async function readPrivateText(file: string): Promise<string> {
  const handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK).catch((error) => {
    throw systemCode(error) === 'ELOOP' ? invalid(error) : error;
  });
  try {
    const entry = await handle.stat();
    const own = entry.isFile() && entry.uid === process.getuid!() && (entry.mode & othersMay) === 0;
    if (!own || entry.size > largest) throw invalid();
    return await handle.readFile('utf8');
  } finally {
    await handle.close();
  }
}

export async function readPrivate<Value = any>(file: string): Promise<Value> {
  const text = await readPrivateText(file);
  try {
    return JSON.parse(text) as Value;
  } catch {
    // The parser's own message quotes the file.
    throw invalid();
  }
}

/** Writes exactly the compact JSON text: who undoes a change compares the file with it. */
export const writePrivate = (file: string, value: unknown, options: { createOnly?: boolean } = {}): Promise<void> =>
  atomicFile(file, JSON.stringify(value), options);

const lockPatience = 1500;
/** A process that was killed leaves its lock behind. The clock may have been set back since. */
const lockLifetime = 10_000;

/** Reads, changes and writes a record while no other process does. Gives what is written; nothing, to leave it alone. */
export async function changePrivate<Value>(
  file: string,
  edit: (current: Value | null) => Value | undefined,
): Promise<Value | undefined> {
  const lock = `${file}.lock`;
  await takeLock(lock);
  try {
    const value = edit(await unlessMissing(readPrivate<Value>(file)));
    if (value !== undefined) await writePrivate(file, value);
    return value;
  } finally {
    await rmdir(lock).catch(() => {});
  }
}

async function takeLock(lock: string): Promise<void> {
  await mkdir(dirname(lock), { recursive: true, mode: 0o700 });
  for (const end = performance.now() + lockPatience; ; await pause(15)) {
    try {
      return await mkdir(lock, { mode: 0o700 });
    } catch (error) {
      if (systemCode(error) !== 'EEXIST') throw error;
    }
    const taken = await unlessMissing(stat(lock));
    if (taken && isOld(taken, Date.now())) await removeOld(lock);
    if (performance.now() > end) throw new Failure('runtime_registry_busy');
  }
}

const isOld = ({ mtimeMs }: Stats, now: number) => Math.abs(now - mtimeMs) > lockLifetime;

/** Of several who find an old lock, only one may remove it: another one may have taken it anew since. */
async function removeOld(lock: string): Promise<void> {
  const now = await timeBeside(lock);
  const isLeft = async (folder: string) => {
    const found = await unlessMissing(stat(folder));
    return found !== null && isOld(found, now);
  };
  const claim = `${lock}.old`;
  if (!(await isLeft(lock))) return;
  if (await isLeft(claim)) await unlessMissing(rmdir(claim));
  try {
    await mkdir(claim, { mode: 0o700 });
  } catch (error) {
    if (systemCode(error) === 'EEXIST') return;
    throw error;
  }
  if (await isLeft(lock)) await rm(lock, { recursive: true, force: true });
  await unlessMissing(rmdir(claim));
}

/** A home may lie on a server, whose own clock dates what is in it. */
async function timeBeside(file: string): Promise<number> {
  const folder = await mkdtemp(`${file}.`);
  const { mtimeMs } = await stat(folder);
  await rmdir(folder);
  return mtimeMs;
}
