import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Now } from '../../contracts/time.js';
import { unlessMissing } from '../files.js';
import type { Manifest } from './installation.js';

const day = 24 * 60 * 60 * 1000;

/**
 * How long the files of a folder may be of use. A proof or ticket is left behind by a call that was refused. A delivery
 * is asked about until the Bridge has settled it, which a computer that was switched off for months does late.
 */
const lifetimes = { proofs: day, tickets: day, executions: 180 * day };

/** Removes what nobody needs any more of an installation. */
export async function removeOldFiles({ root = '' }: Manifest, now: Now): Promise<void> {
  for (const [name, lifetime] of Object.entries(lifetimes)) {
    const folder = join(root, name);
    for (const entry of (await unlessMissing(readdir(folder))) ?? []) {
      const file = join(folder, entry);
      const found = await unlessMissing(lstat(file));
      if (found && now() - found.mtimeMs > lifetime) await rm(file, { recursive: true, force: true });
    }
  }
}
