/*
 * Sorts strings in runs of 4096 with the built-in sort, then merges neighbouring runs until one is
 * left, and rests in between when the pace says so. The given array stays as it was.
 */
import type { Pace } from '../../../host/pace.js';

const runLength = 4096;

/** Sorts by character codes without holding the event loop: a first import may find a million files. */
export async function sorted(values: readonly string[], pace: Pace): Promise<string[]> {
  let runs: string[][] = [];
  for (let start = 0; start < values.length; start += runLength) {
    runs.push(values.slice(start, start + runLength).sort());
    if (pace.due) await pace.rest();
  }
  while (runs.length > 1) {
    const merged: string[][] = [];
    // A run without a partner is merged with an empty list. 10,000 values make runs of 4096, 4096
    // and 1808, then 8192 and 1808, then one.
    for (let next = 0; next < runs.length; next += 2) merged.push(await merge(runs[next]!, runs[next + 1] ?? [], pace));
    runs = merged;
  }
  return runs[0] ?? [];
}

async function merge(a: readonly string[], b: readonly string[], pace: Pace): Promise<string[]> {
  const merged: string[] = [];
  for (let left = 0, right = 0; left < a.length || right < b.length;) {
    // `<=` compares strings by the same code units as `sort()` without a comparer, so the merge
    // keeps the order of the runs.
    const takeLeft = right >= b.length || (left < a.length && a[left]! <= b[right]!);
    merged.push(takeLeft ? a[left++]! : b[right++]!);
    if (pace.due) await pace.rest();
  }
  return merged;
}
