import { onMounted, onUnmounted, watch } from 'vue';
import type { PageName } from './state.js';
import { useStore } from './store.js';

/**
 * Runs a page's refresh only while the user sees the page, and never twice at once.
 * Whatever is asked meanwhile becomes one refresh later. Gives the function that asks.
 */
export function useVisiblePageRefresh(
  page: PageName,
  refresh: () => Promise<unknown>,
  wanted: () => boolean = () => true,
): () => void {
  const { api, state, pageVisible } = useStore();
  let mounted = false;
  let pending = false;
  let running = false;
  let release: (() => void) | undefined;

  async function check() {
    if (!mounted || !pending || running || !pageVisible(page) || !wanted()) return;
    pending = false;
    running = true;
    try {
      await refresh();
    } finally {
      running = false;
      if (pending) look();
    }
  }

  function request() {
    pending = true;
    look();
  }

  /** The refresh reports its own failures. */
  const look = () => void check().catch(() => {});

  watch(() => [state.page, state.settings, state.status.connected, wanted()], look);
  onMounted(() => {
    mounted = true;
    release = api.onChanged(({ type }) => {
      if (type === 'collaboration.changed') request();
    });
    document.addEventListener('visibilitychange', look);
    look();
  });
  onUnmounted(() => {
    mounted = false;
    pending = false;
    release?.();
    document.removeEventListener('visibilitychange', look);
  });

  return request;
}
