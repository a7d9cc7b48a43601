import { computed, onUnmounted, ref, watch, type Ref } from 'vue';

interface Options {
  visible: Readonly<Ref<boolean>>;
  reducedMotion: Readonly<Ref<boolean>>;
  auto?: () => boolean;
}

const shownFor = 4500;
const pauseBetweenGestures = 160;
const wheelStep = 16;
const swipeStep = 32;
const blockedAfterSwipe = 450;

/** Shows one of several agents, and the next one by itself, by key, by wheel or by swipe. */
export function useAgentCarousel<Agent extends { id: string }>(
  list: () => readonly Agent[],
  { visible, reducedMotion, auto = () => true }: Options,
) {
  const selected = ref('');
  const reverse = ref(false);
  const hovered = ref(false);
  const focused = ref(false);
  const current = computed(() => list().find(({ id }) => id === selected.value) ?? list()[0]);
  const multiple = computed(() => list().length > 1);

  watch(
    () => list().map(({ id }) => id),
    (ids) => {
      if (!ids.includes(selected.value)) selected.value = ids[0] ?? '';
    },
    { immediate: true },
  );

  const indexOf = (id: string | undefined) => list().findIndex((agent) => agent.id === id);

  function select(id: string) {
    if (indexOf(id) < 0 || id === selected.value) return;
    reverse.value = indexOf(id) < indexOf(current.value?.id);
    selected.value = id;
  }

  function step(by: 1 | -1) {
    if (!multiple.value) return;
    reverse.value = by < 0;
    const count = list().length;
    selected.value = list()[(indexOf(current.value?.id) + by + count) % count]!.id;
  }

  let timer: ReturnType<typeof setInterval> | undefined;
  const stop = () => clearInterval(timer);
  const runs = () =>
    auto() && multiple.value && visible.value && !hovered.value && !focused.value && !reducedMotion.value;
  watch(
    runs,
    (running) => {
      stop();
      if (running) timer = setInterval(() => step(1), shownFor);
    },
    { immediate: true },
  );
  onUnmounted(stop);

  function onKeydown(event: KeyboardEvent) {
    const by = keySteps.get(event.key);
    if (!by || !multiple.value) return;
    event.preventDefault();
    step(by);
  }

  const gesture = { last: -Infinity, sum: 0, stepped: false };
  function onWheel(event: WheelEvent) {
    if (!multiple.value || event.ctrlKey) return;
    event.preventDefault();
    if (event.timeStamp - gesture.last > pauseBetweenGestures) Object.assign(gesture, { sum: 0, stepped: false });
    gesture.last = event.timeStamp;
    gesture.sum += larger(event.deltaX, event.deltaY) * (event.deltaMode ? 20 : 1);
    if (gesture.stepped || Math.abs(gesture.sum) < wheelStep) return;
    gesture.stepped = true;
    step(gesture.sum > 0 ? 1 : -1);
  }

  let touch: { x: number; y: number } | undefined;
  let swiped = -Infinity;
  function onTouchstart({ touches }: TouchEvent) {
    const [finger] = touches;
    touch = finger && touches.length === 1 ? { x: finger.clientX, y: finger.clientY } : undefined;
  }
  function onTouchend(event: TouchEvent) {
    const finger = event.changedTouches[0];
    if (!touch || !finger || !multiple.value) return;
    const moved = larger(touch.x - finger.clientX, touch.y - finger.clientY);
    touch = undefined;
    if (Math.abs(moved) < swipeStep) return;
    if (event.cancelable) event.preventDefault();
    swiped = performance.now();
    step(moved > 0 ? 1 : -1);
  }

  return {
    current,
    multiple,
    reverse,
    select,
    /** Not right after a swipe, whose end may look like a press. */
    canOpen: () => performance.now() - swiped >= blockedAfterSwipe,
    handlers: {
      mouseenter: () => (hovered.value = true),
      mouseleave: () => (hovered.value = false),
      focusin: () => (focused.value = true),
      focusout: ({ currentTarget, relatedTarget }: FocusEvent) => {
        focused.value = (currentTarget as Element).contains(relatedTarget as Node | null);
      },
      touchstart: onTouchstart,
      touchend: onTouchend,
      keydown: onKeydown,
      wheel: onWheel,
    },
  };
}

const keySteps = new Map<string, 1 | -1>([
  ['ArrowRight', 1],
  ['ArrowDown', 1],
  ['ArrowLeft', -1],
  ['ArrowUp', -1],
]);

const larger = (a: number, b: number) => (Math.abs(a) > Math.abs(b) ? a : b);
