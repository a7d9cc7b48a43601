import { computed, watchEffect } from 'vue';
import { useMediaQuery } from '../environment.js';
import type { WindowState } from '../state.js';

/** Writes theme and language onto the document, and follows the system's dark mode where the user wants that. */
export function useDocumentAppearance(state: WindowState) {
  const dark = useMediaQuery('(prefers-color-scheme: dark)');
  // Computed, since the preferences come anew with every status, and writing the theme styles the whole page again.
  const shown = computed(() => {
    const { theme = 'system' } = state.prefs;
    return theme === 'system' ? (dark.value ? 'dark' : 'light') : theme;
  });
  watchEffect(() => {
    document.documentElement.dataset.theme = shown.value;
  });

  // The language also picks the voice of a screen reader and the right Chinese glyphs.
  watchEffect(() => {
    document.documentElement.lang = state.locale;
  });
}
