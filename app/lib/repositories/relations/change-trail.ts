/** How many changed entries are remembered; after more, everything is read again. */
const longest = 5000;

/**
 * Remembers which timeline entries the latest revisions changed, so that whoever knows an earlier one reads only those.
 * What this process didn't write itself leaves a gap.
 */
export function createChangeTrail() {
  let account = '';
  let changes = new Map<number, readonly string[]>();
  let count = 0;

  return {
    note(owner: string, revision: number, entries: readonly string[]): void {
      if (owner !== account) {
        account = owner;
        changes = new Map();
        count = 0;
      }
      changes.set(revision, entries);
      count += entries.length;
      for (const [oldest, some] of changes) {
        if (count <= longest && changes.size <= longest) break;
        changes.delete(oldest);
        count -= some.length;
      }
    },
    /** What changed after `from` up to `to`, or null when that isn't known. */
    between(owner: string, from: number, to: number): string[] | null {
      const entries = new Set<string>();
      if (from > to || (from < to && owner !== account)) return null;
      for (let revision = from + 1; revision <= to; revision++) {
        const some = changes.get(revision);
        if (!some) return null;
        for (const id of some) entries.add(id);
      }
      return [...entries];
    },
  };
}
