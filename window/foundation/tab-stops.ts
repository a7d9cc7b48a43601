const canBeFocused = 'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex]';

/** Where the Tab key stops in an area, in its order. */
export const tabStops = (area: HTMLElement): HTMLElement[] =>
  [...area.querySelectorAll<HTMLElement>(canBeFocused)].filter(
    (element) => element.tabIndex >= 0 && !element.closest('[inert]') && element.checkVisibility(),
  );
