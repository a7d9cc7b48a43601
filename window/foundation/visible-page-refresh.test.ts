import { flushPromises } from '@vue/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import { defineComponent, h } from 'vue';
import { mounted } from '../../test/support/window/mounted.js';
import { useVisiblePageRefresh } from './visible-page-refresh.js';

async function page(pause?: number) {
  const runs: { resolve(): void; reject(error: Error): void }[] = [];
  let request = () => {};
  const Page = defineComponent(() => {
    request = useVisiblePageRefresh(
      'home',
      () => new Promise<void>((resolve, reject) => runs.push({ resolve, reject })),
      { concerned: (type) => type === 'collaboration.changed', pause },
    );
    return () => h('div');
  });
  return { ...(await mounted(Page)), runs, request };
}

test('what is asked during a refresh becomes one more, also after a failure', async () => {
  const { request, runs } = await page();
  expect(runs).toHaveLength(0);
  request();
  for (let count = 0; count < 5; count++) request();
  expect(runs).toHaveLength(1);
  runs[0]!.reject(new Error('service_timeout'));
  await flushPromises();
  expect(runs).toHaveLength(2);
  runs[1]!.resolve();
  await flushPromises();
  expect(runs).toHaveLength(2);
});

test('a page out of sight is refreshed once when it is seen again, and never after it is gone', async () => {
  const { scripted, store, wrapper, runs } = await page();
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  onTestFinished(() => visibility.mockRestore());
  scripted.publish('collaboration.changed');
  scripted.publish('collaboration.changed');
  await flushPromises();
  expect(runs).toHaveLength(0);
  visibility.mockReturnValue('visible');
  document.dispatchEvent(new Event('visibilitychange'));
  expect(runs).toHaveLength(1);
  runs[0]!.resolve();
  await flushPromises();

  store.state.settings = 'general';
  scripted.publish('collaboration.changed');
  await flushPromises();
  expect(runs).toHaveLength(1);
  store.state.settings = '';
  await flushPromises();
  expect(runs).toHaveLength(2);
  runs[1]!.resolve();

  wrapper.unmount();
  scripted.publish('collaboration.changed');
  await flushPromises();
  expect(runs).toHaveLength(2);
});

test('hints that keep coming cost one refresh in each pause, and whoever asks waits for none', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { scripted, request, runs } = await page(1000);
  for (let hint = 0; hint < 25; hint += 1) {
    scripted.publish('collaboration.changed');
    runs.at(-1)!.resolve();
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(runs).toHaveLength(3);
  request();
  expect(runs).toHaveLength(4);
});

test('what was missed while push was away is read once it is back', async () => {
  const { scripted, store, runs } = await page();
  for (const pushState of ['degraded', 'connected']) {
    scripted.update({ pushState });
    await store.pollStatus();
  }
  expect(runs).toHaveLength(1);
});
