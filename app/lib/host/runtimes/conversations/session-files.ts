import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import type { SessionRecord } from '../../../contracts/runtimes/installation.js';
import type { Now } from '../../../contracts/time.js';
import { inLanes } from '../../../domain/pace.js';
import { unlessMissing } from '../../files.js';
import { readPrivate } from '../protocol/private-files.js';

interface Folder {
  changed: number;
  read: number;
  files: Map<string, { changed: number; record: SessionRecord }>;
}

const sessionName = /^[0-9a-f]{64}\.json$/;
/** A file that is only made readable to others leaves its folder as it was. */
const trust = 30_000;
/** While agents work something changes all the time, so thousands of files are looked at less often. */
const many = 1000;
const restForEach = 2;

/**
 * Reads the records of all conversations in a folder. There may be thousands, and somebody asks every few seconds, so
 * only what has changed is read again.
 */
export function createSessionFiles(now: Now) {
  const folders = new Map<string, Folder>();

  return async function sessionsIn(path: string): Promise<SessionRecord[]> {
    const entry = await unlessMissing(lstat(path));
    if (!entry) return [];
    const known = folders.get(path);
    const age = known ? Math.abs(now() - known.read) : Infinity;
    const rests = known && known.files.size > many && age < known.files.size * restForEach;
    if (known && age < trust && (rests || known.changed === entry.mtimeMs)) return recordsOf(known);

    const files: Folder['files'] = new Map();
    const folder = { changed: entry.mtimeMs, read: now(), files };
    const names = (await readdir(path)).filter((name) => sessionName.test(name));
    await inLanes(16, names, async (name) => {
      const file = join(path, name);
      const found = await unlessMissing(lstat(file));
      if (!found) return;
      const before = known?.files.get(name);
      const record = before?.changed === found.ctimeMs ? before.record : await readTrusted(file);
      if (record) files.set(name, { changed: found.ctimeMs, record });
    });
    folders.set(path, folder);
    return recordsOf(folder);
  };
}

/** One file that others could change must not silence all conversations of an agent. */
async function readTrusted(file: string): Promise<SessionRecord | null> {
  try {
    return await unlessMissing(readPrivate<SessionRecord>(file));
  } catch (error) {
    if (error instanceof Failure) return null;
    throw error;
  }
}

const recordsOf = ({ files }: Folder) => [...files.values()].map(({ record }) => record);
