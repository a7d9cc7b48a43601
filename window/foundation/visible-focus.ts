/**
 * WebKit hides the focus that a script gives, also from whoever uses the keyboard. They would have to look for it in
 * every list, page and dialog that they come to.
 */
export function showFocusToKeys(): void {
  let isKeyed = false;
  document.addEventListener('keydown', () => (isKeyed = true), true);
  document.addEventListener('pointerdown', () => (isKeyed = false), true);
  const { focus } = HTMLElement.prototype;
  HTMLElement.prototype.focus = function (options) {
    focus.call(this, isKeyed ? { focusVisible: true, ...options } : options);
  };
}

/** For the mouse nothing moves, but the keys shouldn't press what nobody sees. */
export function focusInSight(element: HTMLElement): void {
  element.focus({ preventScroll: true });
  if (element.matches(':focus-visible')) element.scrollIntoView({ block: 'nearest' });
}
