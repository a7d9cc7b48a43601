import { onMounted, onUnmounted, ref, type Ref } from 'vue';

/** Whether the page is in sight: not hidden, not minimised. */
export function useDocumentVisible(): Readonly<Ref<boolean>> {
  const visible = ref(!document.hidden);
  const follow = () => (visible.value = !document.hidden);
  onMounted(() => document.addEventListener('visibilitychange', follow));
  onUnmounted(() => document.removeEventListener('visibilitychange', follow));
  return visible;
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
