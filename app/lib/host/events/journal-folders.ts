import { existsSync, lstatSync, opendirSync, statSync, type Stats } from 'node:fs';
import { inTurns, type Pace } from '../../domain/pace.js';

const journalName = /^[a-f0-9-]+\.json$/;

/** A change within this time may not show in a time stamp. One from later than now is from before the clock was set. */
const stampPrecision = 2000;
const isSettled = (changed: number) => Math.abs(Date.now() - changed) > stampPrecision;

/** So many files are looked at in every pass: whoever writes into a file leaves its folder's time stamp alone. */
const share = 500;

/** Among more files than this, replaced ones are looked for at most once in this time. New ones are found at once. */
const many = 20_000;
const searchInterval = 60_000;

export type FolderWatch = ReturnType<typeof createFolderWatch>;

/** How far a folder was followed. */
export interface FolderPosition {
  /** Its stamp; null: too fresh to tell. */
  listedAs: string | null;
  /** When it last changed, by its own clock. */
  changedAt: number;
}

/** Follows the journal files of a folder. Their names come without the ending. `from`: where an earlier process was. */
export function createFolderWatch(folder: string, from?: FolderPosition) {
  /** By file: a digest of how it stood. */
  const seen = new Map<string, number>();
  let turn = seen.keys();
  let { listedAs, changedAt } = from ?? { listedAs: null, changedAt: 0 };
  /** Older files aren't told, until all are known here too. */
  let knownBefore = from ? changedAt - stampPrecision : null;
  let mayBeReplaced = false;
  let searchedAt = from ? performance.now() : -Infinity;

  async function list(pace: Pace): Promise<string[]> {
    const names: string[] = [];
    const entries = opendirSync(folder, { bufferSize: 256 });
    try {
      for (let entry = entries.readSync(); entry; entry = entries.readSync()) {
        if (journalName.test(entry.name)) names.push(entry.name);
        if (pace.due) await pace.rest();
      }
    } finally {
      entries.closeSync();
    }
    return names;
  }

  function* ofChangedFolder(names: readonly string[], search: boolean) {
    let left = seen.size;
    for (const name of names) {
      const known = seen.has(name);
      if (known) left--;
      if (search || !known) yield name;
    }
    if (left === 0) return;
    const present = new Set(names);
    for (const name of seen.keys()) if (!present.has(name)) yield name;
  }

  function* nextShare() {
    for (let count = Math.min(share, seen.size); count > 0; count--) {
      let next = turn.next();
      if (next.done) next = (turn = seen.keys()).next();
      if (!next.done) yield next.value;
    }
  }

  return {
    folder,
    has: (name: string) => seen.has(`${name}.json`) || (knownBefore !== null && existsSync(`${folder}/${name}.json`)),
    get position(): FolderPosition {
      return { listedAs, changedAt };
    },
    /**
     * Tells at once of each file that is new, other or gone since it was last looked at.
     * True: files that only an earlier process knew may be gone too.
     */
    async look(pace: Pace, tell: (name: string, info: Stats | undefined) => void): Promise<boolean> {
      const now = performance.now();
      const info = statSync(folder, { throwIfNoEntry: false });
      const stamp = info ? `${info.ino}:${info.mtimeMs}` : '';
      const overdue = knownBefore !== null && now - searchedAt >= searchInterval;
      const changed = stamp !== listedAs || overdue;
      // The clock was set back since: times tell nothing.
      if (info && info.mtimeMs < changedAt) knownBefore &&= 0;
      const search = (changed || mayBeReplaced) && (seen.size <= many || now - searchedAt >= searchInterval);
      const names = changed
        ? ofChangedFolder(info ? await list(pace) : [], search)
        : search
          ? [...seen.keys()]
          : nextShare();
      await inTurns(names, pace, (name) => {
        const file = lstatSync(`${folder}/${name}`, { throwIfNoEntry: false });
        const state = file && digestOf(file);
        if (seen.get(name) !== state) {
          if (state === undefined) seen.delete(name);
          else seen.set(name, state);
          if (!file || file.ctimeMs >= (knownBefore ?? 0)) tell(name.slice(0, -'.json'.length), file);
        }
      });
      const unsure = changed && knownBefore !== null;
      if (changed) {
        listedAs = info && isSettled(info.mtimeMs) ? stamp : null;
        changedAt = info?.mtimeMs ?? 0;
        knownBefore = null;
      }
      mayBeReplaced = (changed || mayBeReplaced) && !search;
      if (search) searchedAt = now;
      return unsure;
    },
  };
}

function digestOf({ ino, size, ctimeMs, mtimeMs }: Stats): number {
  let digest = 0;
  for (const fact of [ino, size, ctimeMs * 1000, mtimeMs * 1000])
    digest = Math.imul(digest ^ fact, 0x9e3779b1) ^ (digest >>> 15);
  return digest;
}

/** Moves whenever one of these files does. Null: too fresh to tell, or none of them is there. */
export function fileStamp(...files: string[]): string | null {
  const stats = files.map((file) => lstatSync(file, { throwIfNoEntry: false }));
  const latest = Math.max(...stats.map((info) => info?.mtimeMs ?? 0));
  if (latest === 0 || !isSettled(latest)) return null;
  return stats.map((info) => (info ? `${info.ino}:${info.size}:${info.ctimeMs}:${info.mtimeMs}` : '')).join();
}
