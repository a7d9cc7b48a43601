import { onMounted, onUnmounted } from 'vue';

/** Some windows report each focus twice. */
const settled = 100;

/**
 * Runs when the user comes back to the window, once for each time. Whoever comes back by pressing a button has pressed
 * it first: what runs here may disable it.
 */
export function useReturn(read: () => unknown): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pressed = false;
  let waiting = false;

  function later(after: number) {
    clearTimeout(timer);
    timer = setTimeout(look, after);
  }

  function look() {
    waiting = pressed;
    if (!pressed && !document.hidden) read();
  }

  const press = () => void (pressed = true);

  /** The click comes right after the release. */
  function release() {
    pressed = false;
    if (waiting) later(0);
    waiting = false;
  }

  /** A release outside of the window isn't always reported. */
  function move({ buttons }: MouseEvent) {
    if (pressed && !buttons) release();
  }

  const come = () => later(settled);
  const show = () => document.hidden || later(settled);
  const capture = { capture: true, passive: true };

  onMounted(() => {
    window.addEventListener('focus', come);
    document.addEventListener('visibilitychange', show);
    window.addEventListener('pointerdown', press, capture);
    window.addEventListener('pointerup', release, capture);
    window.addEventListener('pointercancel', release, capture);
    window.addEventListener('pointermove', move, capture);
  });
  onUnmounted(() => {
    clearTimeout(timer);
    window.removeEventListener('focus', come);
    document.removeEventListener('visibilitychange', show);
    window.removeEventListener('pointerdown', press, capture);
    window.removeEventListener('pointerup', release, capture);
    window.removeEventListener('pointercancel', release, capture);
    window.removeEventListener('pointermove', move, capture);
  });
}

/** Runs again and again while the window is seen. Afterwards `useReturn` says when that is the case again. */
export function useTicks(every: number, tick: () => unknown): void {
  let timer: ReturnType<typeof setInterval> | undefined;
  onMounted(() => (timer = setInterval(() => document.hidden || tick(), every)));
  onUnmounted(() => clearInterval(timer));
}
