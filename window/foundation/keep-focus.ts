/**
 * A button that is disabled while its work runs loses the focus for good. Whoever uses the keyboard gets it back
 * with the button, unless they went on meanwhile.
 */
export function keepFocus(): () => void {
  let last: EventTarget | null = null;
  const remember = (event: FocusEvent) => (last = event.target);
  const observer = new MutationObserver((changes) => {
    if (document.activeElement !== document.body) return;
    const returned = changes.find(({ target }) => target === last)?.target as HTMLElement | undefined;
    if (returned && !returned.matches(':disabled')) returned.focus({ preventScroll: true });
  });
  document.addEventListener('focusin', remember);
  observer.observe(document.body, { subtree: true, attributeFilter: ['disabled'] });
  return () => {
    document.removeEventListener('focusin', remember);
    observer.disconnect();
  };
}
