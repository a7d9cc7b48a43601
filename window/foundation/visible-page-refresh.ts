import { onMounted, onUnmounted, watch } from 'vue';
import { changeTypes, type ChangeType } from '../../app/lib/contracts/app-change.js';
import type { PageName } from './state.js';
import { useStore } from './store.js';

interface Options {
  /** Whether a hint makes what is shown outdated. */
  concerned(type: ChangeType): boolean;
  /** Until then the refresh waits. */
  wanted?(): boolean;
  /** Milliseconds that hints wait after a refresh, for one that reads much. */
  pause?: number;
}

/**
 * Runs a page's refresh only while the user sees the page, and never twice at once.
 * Whatever is asked meanwhile becomes one refresh later. Gives the function that asks.
 */
export function useVisiblePageRefresh(
  page: PageName,
  refresh: () => Promise<unknown>,
  { concerned, wanted = () => true, pause = 0 }: Options,
): () => void {
  const { api, state, pageVisible } = useStore();
  let mounted = false;
  let pending = false;
  let running = false;
  let release: (() => void) | undefined;
  let rest: ReturnType<typeof setTimeout> | undefined;

  async function check() {
    if (!mounted || !pending || running || rest || !pageVisible(page) || !wanted()) return;
    pending = false;
    running = true;
    try {
      await refresh();
    } finally {
      running = false;
      if (pause && mounted) {
        rest = setTimeout(() => {
          rest = undefined;
          look();
        }, pause);
      } else if (pending) look();
    }
  }

  function request() {
    pending = true;
    look();
  }

  /** The refresh reports its own failures. */
  const look = () => void check().catch(() => {});

  watch(() => [state.page, state.settings, state.status.connected, wanted()], look);
  watch(
    () => state.status.pushState,
    (push, before) => {
      // While it was away, hints were lost, and the service may have answered nothing.
      if (before && push === 'connected' && changeTypes.some(concerned)) request();
    },
  );
  onMounted(() => {
    mounted = true;
    release = api.onChanged(({ type }) => {
      if (concerned(type)) request();
    });
    document.addEventListener('visibilitychange', look);
    look();
  });
  onUnmounted(() => {
    mounted = false;
    pending = false;
    clearTimeout(rest);
    release?.();
    document.removeEventListener('visibilitychange', look);
  });

  return function now() {
    clearTimeout(rest);
    rest = undefined;
    request();
  };
}
