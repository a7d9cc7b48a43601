import { computed, onMounted, onUnmounted, ref, type Ref } from 'vue';

/** Whether the page is in sight: not hidden, not minimised. */
export function useDocumentVisible(): Readonly<Ref<boolean>> {
  const visible = ref(!document.hidden);
  const follow = () => (visible.value = !document.hidden);
  onMounted(() => document.addEventListener('visibilitychange', follow));
  onUnmounted(() => document.removeEventListener('visibilitychange', follow));
  return visible;
}

/** Whether somebody may be looking: in sight, and not left for another window. What only decorates rests otherwise. */
export function useDocumentWatched(): Readonly<Ref<boolean>> {
  const visible = useDocumentVisible();
  const left = ref(false);
  const leave = () => (left.value = true);
  const comeBack = () => (left.value = false);
  onMounted(() => {
    window.addEventListener('blur', leave);
    window.addEventListener('focus', comeBack);
  });
  onUnmounted(() => {
    window.removeEventListener('blur', leave);
    window.removeEventListener('focus', comeBack);
  });
  return computed(() => visible.value && !left.value);
}

export function useMediaQuery(text: string): Readonly<Ref<boolean>> {
  const query = matchMedia(text);
  const matches = ref(query.matches);
  const follow = () => (matches.value = query.matches);
  onMounted(() => query.addEventListener('change', follow));
  onUnmounted(() => query.removeEventListener('change', follow));
  return matches;
}

export const useReducedMotion = () => useMediaQuery('(prefers-reduced-motion: reduce)');

/** Turns true once the page has been painted: what only decorates doesn't keep the rest waiting. */
export function usePainted(): Readonly<Ref<boolean>> {
  const painted = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const frame = requestAnimationFrame(() => (timer = setTimeout(() => (painted.value = true))));
  onUnmounted(() => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
  });
  return painted;
}
