import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Manifest } from '../../contracts/profile.js';
import type { SessionRecord } from '../../contracts/runtimes/installation.js';
import type { Now } from '../../contracts/time.js';
import { unlessMissing } from '../files.js';
import { sessionFile } from './protocol/connection.js';
import { readPrivate } from './protocol/private-files.js';

const day = 24 * 60 * 60 * 1000;

/**
 * How long the files of a folder may be of use. A proof or ticket is left behind by a call that was refused. A delivery
 * is asked about until the Bridge has settled it, which a computer that was switched off for months does late.
 */
const lifetimes = { proofs: day, tickets: day, executions: 180 * day };

/** Runtimes report each conversation, also those of scripts that begin hundreds a day. */
const sessionLifetime = 30 * day;
const keptSessions = 100;

/** Removes what nobody needs any more of an installation. */
export async function removeOldFiles(manifest: Manifest, now: Now): Promise<void> {
  const { root = '' } = manifest;
  for (const [name, lifetime] of Object.entries(lifetimes)) {
    for (const { file } of await olderThan(now() - lifetime, join(root, name))) {
      await rm(file, { recursive: true, force: true });
    }
  }

  // Whatever happens there again, the runtime reports it again.
  for (const folder of ['sessions', 'desktop-sessions']) {
    const old = await olderThan(now() - sessionLifetime, join(root, folder), keptSessions);
    for (const { file } of old) if (!(await mayGetFeedback(file))) await rm(file, { force: true });
  }
  for (const { file } of await olderThan(now() - sessionLifetime, join(root, 'segments'))) {
    // It may be a file manager's.
    const segment = await readPrivate<{ conversation: string }>(file).catch(() => null);
    if (!segment || (await unlessMissing(lstat(sessionFile({ root }, segment.conversation))))) continue;
    await rm(file, { force: true });
  }
}

/** The newest `kept` stay, whatever their age. */
async function olderThan(time: number, folder: string, kept = 0): Promise<{ file: string; changed: number }[]> {
  const found = [];
  for (const name of (await unlessMissing(readdir(folder))) ?? []) {
    const file = join(folder, name);
    const entry = await unlessMissing(lstat(file));
    if (entry) found.push({ file, changed: entry.mtimeMs });
  }
  found.sort((a, b) => b.changed - a.changed);
  return found.slice(kept).filter(({ changed }) => changed < time);
}

const mayGetFeedback = (file: string): Promise<boolean> =>
  readPrivate<SessionRecord>(file).then(
    // The plugins that live in an application report a conversation only when it calls.
    ({ called, createdAt }) => called === true || createdAt !== undefined,
    () => true,
  );
