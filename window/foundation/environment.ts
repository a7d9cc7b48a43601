import { computed, onMounted, onUnmounted, ref, type Ref } from 'vue';

/** Whether the page is in sight: not hidden, not minimised. */
export function useDocumentVisible(): Readonly<Ref<boolean>> {
  const visible = ref(!document.hidden);
  const follow = () => (visible.value = !document.hidden);
  onMounted(() => document.addEventListener('visibilitychange', follow));
  onUnmounted(() => document.removeEventListener('visibilitychange', follow));
  return visible;
}

/** Nobody watches a page for longer without touching anything. */
const attention = 60_000;
const signsOfUse = ['focus', 'pointermove', 'pointerdown', 'wheel', 'keydown'];

/** What appears while nobody looks has to rest from the start, so all of the page shares one answer. */
let attended: ReturnType<typeof followAttention> | undefined;

function followAttention() {
  const seen = ref(true);
  let users = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function leave() {
    clearTimeout(timer);
    seen.value = false;
  }
  function attend() {
    clearTimeout(timer);
    if (users > 0) timer = setTimeout(leave, attention);
    seen.value = true;
  }
  window.addEventListener('blur', leave);
  for (const name of signsOfUse) window.addEventListener(name, attend, { capture: true, passive: true });
  return {
    seen,
    join() {
      users += 1;
      if (seen.value) attend();
    },
    part() {
      users -= 1;
      if (users === 0) clearTimeout(timer);
    },
  };
}

/**
 * Whether somebody may be looking: in sight, not left for another window, and used a moment ago. What only decorates
 * rests otherwise: drawing it takes more of a processor than all else that an idle application does.
 */
export function useDocumentWatched(): Readonly<Ref<boolean>> {
  const visible = useDocumentVisible();
  const { seen, join, part } = (attended ??= followAttention());
  onMounted(join);
  onUnmounted(part);
  return computed(() => visible.value && seen.value);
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
