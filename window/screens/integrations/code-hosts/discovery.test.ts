/*
 * Tests the search for repositories over pages of uneven size. The first test makes up 300
 * services from seeds and compares what was found and read with what each holds; the second lets a
 * read fail and repeats it.
 */
import { expect, test } from 'vitest';
import { createDiscovery } from './discovery.js';

const repository = (id: number) => ({ id: String(id), name: `acme/${id}`, url: `https://gitee.com/acme/${id}` });

/** The same numbers at each run. */
function randomly(seed: number) {
  // A seed of 0 would stay 0 for good; the loop below starts at 1.
  let state = seed;
  return (below: number) => (state = (state * 48271) % 2147483647) % below;
}

test('every repository is found once, in order, without a read that no page needs', async () => {
  for (let seed = 1; seed <= 300; seed++) {
    const random = randomly(seed);
    const pages: number[][] = [];
    let last = 0;
    for (let count = 1 + random(8); count; count--) {
      // About every third page begins with a repository from an earlier page, which must not be
      // listed twice.
      const repeated = last && random(3) === 0 ? [random(last)] : [];
      // Between 0 and 25 new ones, so a page may also be empty.
      const fresh = Array.from({ length: random(26) }, () => last++);
      pages.push([...repeated, ...fresh]);
    }
    // In about a quarter of the runs the last page points back to the first instead of ending.
    const circles = random(4) === 0;
    const reads: number[] = [];
    const discovery = createDiscovery(async (page) => {
      const index = Number(page) - 1;
      reads.push(index);
      const next = index + 1 < pages.length ? index + 2 : circles ? 1 : null;
      return { items: pages[index]!.map(repository), next };
    });

    for (let wanted = 10; discovery.hasMore; wanted += 10) {
      await discovery.find(wanted);
      // Counts the distinct repositories known before the last read: if they had already reached
      // `wanted`, that read was needless.
      const before = new Set(pages.slice(0, reads.length - 1).flat()).size;
      expect(before, `seed ${seed}`).toBeLessThan(wanted);
    }
    expect(discovery.repositories.map(({ id }) => Number(id))).toEqual(Array.from({ length: last }, (_, id) => id));
    // Each page is read exactly once, so a circle is not followed either.
    expect(reads).toEqual(pages.map((_, index) => index));
  }
});

test('a page that fails is read again', async () => {
  let fails = true;
  const discovery = createDiscovery(async () => {
    if (fails) throw new Error('gitee_network_unavailable');
    return { items: [repository(1)] };
  });
  await expect(discovery.find(10)).rejects.toThrow();
  fails = false;
  await discovery.find(10);
  // The failed read neither used up the page nor ended the search; the answer without `next` does
  // end it.
  expect([discovery.repositories.length, discovery.hasMore]).toEqual([1, false]);
});
