import { randomBytes } from 'node:crypto';
import { linkSync, renameSync } from 'node:fs';
import { mkdir, open, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { systemCode } from '../contracts/failure.js';

interface AtomicJSONOptions {
  /** Flushes the content before it is published and the folder after it. */
  durable?: boolean;
  /** Fails with EEXIST when the file exists. */
  createOnly?: boolean;
  /** Runs when everything is written; throwing leaves the target as it was. */
  beforePublish?: () => void;
}

/** Writes a JSON file so that a reader sees the whole old or the whole new content, whatever happens to the process. */
export const atomicJSON = async (file: string, value: unknown, options?: AtomicJSONOptions): Promise<void> =>
  atomicFile(file, JSON.stringify(value, null, 2), options);

/** The same for any text, or for the pieces of one that is too long to be held at once. */
export async function atomicFile(
  file: string,
  content: string | Iterable<string>,
  options: AtomicJSONOptions = {},
): Promise<void> {
  const folder = dirname(file);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = `${file}.${randomBytes(8).toString('hex')}.tmp`;
  const handle = await open(temporary, 'wx', 0o600);
  try {
    try {
      await writeFile(handle, content);
      if (options.durable) await handle.sync();
    } finally {
      await handle.close();
    }
    options.beforePublish?.();
    // Synchronous, so that what was just looked at is what is replaced.
    if (options.createOnly) {
      linkSync(temporary, file);
      await rm(temporary);
    } else {
      renameSync(temporary, file);
    }
    if (options.durable) await syncFolder(folder);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

export async function syncFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/** The file's text, or null when there is no such file. */
export async function readIfPresent(file: string): Promise<string | null> {
  return unlessMissing(readFile(file, 'utf8'));
}

/** Out of the way of a new one, without losing what somebody may still read. Null when there is no such file. */
export const setAside = (file: string) =>
  unlessMissing(rename(file, `${file}.damaged-${randomBytes(4).toString('hex')}`));

/** Null in place of a failure that says that there is no such file. */
export async function unlessMissing<Result>(work: Promise<Result>): Promise<Result | null> {
  try {
    return await work;
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return null;
    throw error;
  }
}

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

/** 0 when there is no such file. */
export async function sizeOf(file: string): Promise<number> {
  return (await unlessMissing(stat(file)))?.size ?? 0;
}
