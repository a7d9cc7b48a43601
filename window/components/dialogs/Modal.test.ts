/*
 * Mounts an open dialog and checks that Escape and the close button both ask to close it, or that
 * neither does when it isn't dismissible.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { buttonNamed, mounted } from '../../../test/support/window/mounted.js';
import Modal from './Modal.vue';

const escape = () =>
  document.activeElement!.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }),
  );

test.each([
  [true, [[false], [false]]],
  [false, undefined],
])('dismissible %s: Escape and the close button', async (dismissible, emitted) => {
  const { wrapper } = await mounted(Modal, { props: { open: true, title: '接收范围', dismissible } });
  await flushPromises();
  expect(buttonNamed('Close').disabled).toBe(!dismissible);
  escape();
  buttonNamed('Close').click();
  // Nobody answers the update, so `open` stays true and the second way emits its own `false`.
  expect(wrapper.emitted('update:open')).toEqual(emitted);
});
