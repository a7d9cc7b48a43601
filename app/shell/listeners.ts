import type { Off } from './shell.js';

/** Whoever listens twice is told twice, and leaves one at a time. */
export function createListeners<Values extends unknown[] = []>() {
  const entries = new Set<{ run: (...values: Values) => unknown }>();
  return {
    any: () => entries.size > 0,
    add(run: (...values: Values) => unknown): Off {
      const entry = { run };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    tell(...values: Values): void {
      for (const { run } of [...entries]) run(...values);
    },
  };
}

export type Listeners<Values extends unknown[]> = ReturnType<typeof createListeners<Values>>;
