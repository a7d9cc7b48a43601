import { expect, test } from 'vitest';
import { h } from 'vue';
import { mounted } from '../../test/support/window/mounted.js';
import { pageToasts, Toaster } from './toasts.js';

test('what is said before the page can show it is shown as soon as it can', async () => {
  pageToasts.error('The start failed.', { duration: Infinity });
  await import('vue-sonner');
  await mounted(() => h(Toaster));
  await expect.poll(() => document.body.textContent).toContain('The start failed.');
});
