import { nextTick } from 'vue';
import { focusInSight } from './visible-focus.js';

/** Up, Down, Home and End lead from row to row. Goes on the list; its rows have `data-row`. */
export function walkRows(event: KeyboardEvent): void {
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  const rows = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLElement>('[data-row]')];
  const at = rows.indexOf((event.target as HTMLElement).closest<HTMLElement>('[data-row]')!);
  const steps: Record<string, number> = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: rows.length - 1 };
  if (at < 0 || !(event.key in steps)) return;
  event.preventDefault();
  rows[steps[event.key]!]?.focus();
}

/** Back to the row that somebody came from, where it is still there. */
export function focusRow(place: string): void {
  const named = `[data-place="${CSS.escape(place)}"]`;
  const row = document.querySelector<HTMLElement>(`[data-row]${named}, ${named} [data-row]`);
  if (row) focusInSight(row);
}

/** Reads more rows. The keyboard goes on with the new one that is next to the old ones. */
export async function readOn(
  end: 'previous' | 'next',
  rows: () => readonly { id: string }[],
  read: () => Promise<unknown>,
): Promise<void> {
  const pressed = document.activeElement;
  const known = new Set(rows().map(({ id }) => id));
  await read();
  await nextTick();
  const fresh = rows().filter(({ id }) => !known.has(id));
  const next = end === 'next' ? fresh[0] : fresh.at(-1);
  const isElsewhere = ![pressed, document.body].includes(document.activeElement);
  if (next && !isElsewhere) focusRow(next.id);
}
