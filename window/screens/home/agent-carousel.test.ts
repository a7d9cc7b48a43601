import { expect, onTestFinished, test, vi } from 'vitest';
import { defineComponent, h, ref, nextTick } from 'vue';
import { mounted } from '../../../test/support/window/mounted.js';
import { useAgentCarousel } from './agent-carousel.js';

async function carousel() {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const agents = ref([{ id: 'a' }, { id: 'b' }, { id: 'c' }]);
  const visible = ref(true);
  let made!: ReturnType<typeof useAgentCarousel<{ id: string }>>;
  await mounted(
    defineComponent(() => {
      made = useAgentCarousel(() => agents.value, { visible, reducedMotion: ref(false) });
      return () => h('div');
    }),
  );
  return { ...made, agents, visible, shown: () => made.current.value?.id };
}

test('the agents follow each other while nobody looks closer', async () => {
  const { shown, visible, handlers, agents, select, reverse } = await carousel();
  vi.advanceTimersByTime(9000);
  expect(shown()).toBe('c');
  handlers.mouseenter();
  await nextTick();
  vi.advanceTimersByTime(9000);
  expect(shown()).toBe('c');
  select('a');
  expect([shown(), reverse.value]).toEqual(['a', true]);
  handlers.mouseleave();
  visible.value = false;
  await nextTick();
  vi.advanceTimersByTime(9000);
  expect(shown()).toBe('a');
  agents.value = [{ id: 'c' }];
  expect(shown()).toBe('c');
});

test('one gesture moves by one agent, however long it is', async () => {
  const { shown, handlers } = await carousel();
  const wheel = (timeStamp: number, deltaY: number) =>
    handlers.wheel({ timeStamp, deltaY, deltaX: 0, deltaMode: 0, preventDefault() {} } as WheelEvent);
  for (let time = 0; time < 1000; time += 100) wheel(time, 10);
  expect(shown()).toBe('b');
  wheel(1200, -30);
  expect(shown()).toBe('a');
});

test('the end of a swipe is no press', async () => {
  const { shown, handlers, canOpen } = await carousel();
  const finger = (clientX: number) => [{ clientX, clientY: 0 }];
  handlers.touchstart({ touches: finger(100) } as unknown as TouchEvent);
  handlers.touchend({ changedTouches: finger(40) } as unknown as TouchEvent);
  expect([shown(), canOpen()]).toEqual(['b', false]);
  vi.advanceTimersByTime(450);
  expect(canOpen()).toBe(true);
});
