import type { DiscoveredRepositories, DiscoveredRepository } from '../../../../app/lib/contracts/sources/code-hosts.js';

type Page = NonNullable<DiscoveredRepositories['next']>;

/** The repositories of an account, as far as somebody has looked. A page may hold any number of them. */
export function createDiscovery(readPage: (page: Page) => Promise<DiscoveredRepositories>) {
  const known = new Map<string, DiscoveredRepository>();
  const read = new Set<string>();
  let next: DiscoveredRepositories['next'] = 1;

  return {
    /** Each once, where it was first seen. */
    get repositories(): readonly DiscoveredRepository[] {
      return [...known.values()];
    },
    get hasMore() {
      return Boolean(next);
    },
    /** Reads on until this many are known, or all, or nobody wants them any more. */
    async find(count: number, isWanted = () => true): Promise<void> {
      while (known.size < count && next && isWanted()) {
        const page: Page = next;
        const answer = await readPage(page);
        read.add(String(page));
        for (const repository of answer.items) known.set(repository.id, repository);
        next = answer.next;
        // A service that repeats itself would never end.
        if (read.has(String(next))) next = null;
      }
    },
  };
}
