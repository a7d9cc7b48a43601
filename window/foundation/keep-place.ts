import { nextTick, type Ref } from 'vue';

const area = () => document.querySelector<HTMLElement>('.page-area');

/**
 * Changes a page without moving what the reader looks at, which the browser of our window doesn't do by itself.
 * Rows say who they are with `data-place`.
 */
export async function keepPlace(change: () => void): Promise<void> {
  const page = area();
  const edge = page?.getBoundingClientRect().top ?? 0;
  const before = placesOf(page).filter(({ bottom }) => bottom > edge);
  change();
  await nextTick();
  if (!page || !before.length) return;
  // What still unfolds above the row would push it away.
  for (const moving of page.getAnimations({ subtree: true })) if (moving instanceof CSSTransition) moving.finish();
  const after = new Map(placesOf(page).map(({ id, top }) => [id, top]));
  const anchor = before.find(({ id }) => after.has(id));
  if (anchor) page.scrollTop += after.get(anchor.id)! - anchor.top;
}

/** The first row that is at least partly in sight. */
export function firstVisiblePlace(): string | undefined {
  const page = area();
  const edge = page?.getBoundingClientRect().top ?? 0;
  return placesOf(page).find(({ bottom }) => bottom > edge)?.id;
}

/**
 * For new rows at the top: whoever looks there sees them come, unless they would push away what is unfolded or the row
 * with the focus. One that doesn't show is only where the mouse was last.
 */
export async function keepPlaceBelowTop(change: () => void): Promise<void> {
  const inUse = area()?.querySelector(':is([data-place], [data-place] *):is([aria-expanded=true], :focus-visible)');
  if (area()?.scrollTop || inUse) await keepPlace(change);
  else change();
}

/** An error that stands above the rows comes and goes without moving them. */
export function showAbove(error: Ref<string>, text: string): void {
  if (text === error.value) return;
  const change = () => void (error.value = text);
  if (area()?.scrollTop) void keepPlace(change);
  else change();
}

const placesOf = (page: HTMLElement | null) =>
  [...(page?.querySelectorAll<HTMLElement>('[data-place]') ?? [])].map((row) => {
    const { top, bottom } = row.getBoundingClientRect();
    return { id: row.dataset.place!, top, bottom };
  });
