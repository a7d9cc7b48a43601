import { lstatSync, opendirSync, statSync, type Stats } from 'node:fs';
import type { Pace } from './pace.js';

const journalName = /^[a-f0-9-]+\.json$/;

/** A change within this time may not show in a folder's time stamp. */
const stampPrecision = 2000;

export type Listing = ReturnType<typeof createListing>;

/** The journal files of a folder. It is read again only after it changed: with many files that takes long. */
export function createListing(folder: string) {
  let known: { stamp: string; names: readonly string[] } | null = null;

  return {
    folder,
    async names(pace: Pace): Promise<readonly string[]> {
      const info = statSync(folder, { throwIfNoEntry: false });
      const stamp = info ? `${info.ino}:${info.mtimeMs}` : '';
      if (known?.stamp === stamp) return known.names;
      const started = Date.now();
      const names: string[] = [];
      if (info) {
        const entries = opendirSync(folder, { bufferSize: 256 });
        try {
          for (let entry = entries.readSync(); entry; entry = entries.readSync()) {
            if (journalName.test(entry.name)) names.push(entry.name);
            if (pace.due) await pace.rest();
          }
        } finally {
          entries.closeSync();
        }
      }
      known = info && info.mtimeMs < started - stampPrecision ? { stamp, names } : null;
      return names;
    },
  };
}

export async function visit(
  { folder, names }: Listing,
  pace: Pace,
  see: (name: string, info: Stats) => void,
): Promise<readonly string[]> {
  const all = await names(pace);
  for (const name of all) {
    const info = lstatSync(`${folder}/${name}`, { throwIfNoEntry: false });
    if (info) see(name, info);
    if (pace.due) await pace.rest();
  }
  return all;
}

/** Follows the files of a folder. Their names come without the ending. */
export function createFolderWatch(folder: string) {
  const listing = createListing(folder);
  const seen = new Map<string, string>();

  return {
    folder,
    has: (name: string) => seen.has(`${name}.json`),
    /** Tells at once of each file that is new, other or gone since the last look. */
    async look(pace: Pace, tell: (name: string) => void): Promise<void> {
      const changed = (name: string) => tell(name.slice(0, -'.json'.length));
      const names = await visit(listing, pace, (name, { ino, size, ctimeMs, mtimeMs }) => {
        const signature = `${ino}:${size}:${ctimeMs}:${mtimeMs}`;
        if (seen.get(name) === signature) return;
        seen.set(name, signature);
        changed(name);
      });
      if (seen.size <= names.length) return;
      const present = new Set(names);
      for (const name of seen.keys()) if (!present.has(name) && seen.delete(name)) changed(name);
    },
  };
}

/** Moves whenever one of these files does. Null: too fresh to tell, or none of them is there. */
export function fileStamp(...files: string[]): string | null {
  const stats = files.map((file) => lstatSync(file, { throwIfNoEntry: false }));
  const latest = Math.max(...stats.map((info) => info?.mtimeMs ?? 0));
  if (latest === 0 || latest > Date.now() - stampPrecision) return null;
  return stats.map((info) => (info ? `${info.ino}:${info.size}:${info.ctimeMs}:${info.mtimeMs}` : '')).join();
}
