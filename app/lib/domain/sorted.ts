import type { Pace } from './pace.js';

type Compare<Item> = (a: Item, b: Item) => number;

const runLength = 4096;

/** Sorts without holding the event loop: a first import may find a million files. Texts go by their character codes. */
export async function sorted<Item>(
  values: readonly Item[],
  pace: Pace,
  compare: Compare<Item> = (a, b) => (a < b ? -1 : a > b ? 1 : 0),
): Promise<Item[]> {
  let runs: Item[][] = [];
  for (let start = 0; start < values.length; start += runLength) {
    if (pace.due) await pace.rest();
    runs.push(values.slice(start, start + runLength).sort(compare));
  }
  while (runs.length > 1) {
    const merged: Item[][] = [];
    for (let next = 0; next < runs.length; next += 2) {
      merged.push(await merge(runs[next]!, runs[next + 1] ?? [], pace, compare));
    }
    runs = merged;
  }
  return runs[0] ?? [];
}

async function merge<Item>(
  a: readonly Item[],
  b: readonly Item[],
  pace: Pace,
  compare: Compare<Item>,
): Promise<Item[]> {
  const merged: Item[] = [];
  for (let left = 0, right = 0; left < a.length || right < b.length;) {
    const takeLeft = right >= b.length || (left < a.length && compare(a[left]!, b[right]!) <= 0);
    merged.push(takeLeft ? a[left++]! : b[right++]!);
    if (pace.due) await pace.rest();
  }
  return merged;
}
