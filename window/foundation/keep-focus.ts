import { tabStops } from './tab-stops.js';

/**
 * A button that is disabled while its work runs loses the focus, and so does one that goes away with it. Whoever uses
 * the keyboard gets it back with the button, or goes on beside it, unless they went elsewhere meanwhile.
 */
export function keepFocus(): () => void {
  let last: HTMLElement | null = null;
  /** What had the focus before a dialog took it. */
  let behind: HTMLElement | null = null;

  function remember({ target }: FocusEvent) {
    last = target as HTMLElement;
    if (!last.closest('[role=dialog]')) behind = last;
  }

  /** A press beside everything gives the focus up on purpose. Only afterwards is it known whether it was one. */
  const forget = ({ target }: FocusEvent) =>
    queueMicrotask(() => {
      if (last === target && isUsable(target as HTMLElement) && document.hasFocus()) last = null;
    });

  function look(changes: readonly MutationRecord[]) {
    if (!last || !isLost()) return;
    const isClosed = removalOf(last, changes)?.target === document.body;
    if (isClosed) last = behind;
    const next = last && (isClosed && isUsable(last) ? last : goesOn(last, changes));
    // Whoever knows better where to go on does so first.
    if (next) setTimeout(() => isLost() && next.focus({ preventScroll: true }));
  }

  const observer = new MutationObserver(look);
  document.addEventListener('focusin', remember);
  document.addEventListener('focusout', forget);
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  return () => {
    document.removeEventListener('focusin', remember);
    document.removeEventListener('focusout', forget);
    observer.disconnect();
  };
}

/** What was just disabled keeps it until the next frame. */
const isLost = () => !document.activeElement || document.activeElement.matches('body, :disabled');
const isUsable = (element: HTMLElement) => element.isConnected && !element.matches(':disabled');

function goesOn(last: HTMLElement, changes: readonly MutationRecord[]): HTMLElement | undefined {
  const removal = removalOf(last, changes);
  if (!last.isConnected) return removal && nextStop(removal);
  if (removal && isUsable(last)) return last;
  const enabled = changes
    .filter(({ type }) => type === 'attributes')
    .map(({ target }) => target as HTMLElement)
    .filter(isUsable);
  // It may have nothing left to do, such as a button that leads to the next page.
  return (
    enabled.find((element) => element === last) ??
    enabled.find((element) => element.parentElement === last.parentElement)
  );
}

/** The last of the changes that took the element away, alone or with what was around it. */
function removalOf(element: Node, changes: readonly MutationRecord[]): MutationRecord | undefined {
  let removal: MutationRecord | undefined;
  for (const change of changes) {
    const gone = removal?.target ?? element;
    if ([...change.removedNodes].some((node) => node.contains(gone))) removal = change;
  }
  return removal;
}

/** Where the Tab key would lead from the place of what was removed, or the first stop in what is around it. */
function nextStop({ target, previousSibling }: MutationRecord): HTMLElement | undefined {
  const place = new Range();
  if (previousSibling?.parentNode === target) place.setStartAfter(previousSibling);
  else place.setStart(target, 0);
  for (let around = target as HTMLElement | null; around; around = around.parentElement) {
    const stops = tabStops(around);
    const stop = stops.find((element) => place.comparePoint(element, 0) >= 0) ?? stops[0];
    if (stop) return stop;
  }
  return undefined;
}
