import { expect, onTestFinished, test, vi } from 'vitest';
import { h } from 'vue';
import { mounted } from '../../test/support/window/mounted.js';
import { pageToasts, Toaster } from './toasts.js';

test('what is said before the page can show it is shown as soon as it can', async () => {
  pageToasts.error('The start failed.', { duration: Infinity });
  await import('vue-sonner');
  await mounted(() => h(Toaster));
  await expect.poll(() => document.body.textContent).toContain('The start failed.');
});

test('what takes the place of a toast stays when that one has gone', async () => {
  await mounted(() => h(Toaster));
  const text = () => document.body.textContent;
  pageToasts.error('No network.', { id: 'receiving', duration: Infinity });
  await expect.poll(text).toContain('No network.');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  pageToasts.dismiss('receiving');
  pageToasts.error('No login.', { id: 'receiving', duration: Infinity });
  await vi.advanceTimersByTimeAsync(2000);
  expect([text().includes('No network.'), text().includes('No login.')]).toEqual([false, true]);
});
