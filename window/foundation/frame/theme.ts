import { onScopeDispose, watchEffect } from 'vue';
import type { WindowState } from '../state.js';

/** Writes theme and language onto the document, and follows the system's dark mode where the user wants that. */
export function useDocumentAppearance(state: WindowState) {
  const dark = window.matchMedia('(prefers-color-scheme: dark)');

  function showTheme() {
    const { theme = 'system' } = state.prefs;
    document.documentElement.dataset.theme = theme === 'system' ? (dark.matches ? 'dark' : 'light') : theme;
  }

  watchEffect(showTheme);
  dark.addEventListener('change', showTheme);
  onScopeDispose(() => dark.removeEventListener('change', showTheme));

  // The language also picks the voice of a screen reader and the right Chinese glyphs.
  watchEffect(() => {
    document.documentElement.lang = state.locale;
  });
}
