import { flushPromises } from '@vue/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import type { DeviceNotificationsInput, NotificationPlatform } from '../../../app/lib/contracts/reception/signals.js';
import DeviceSourceSetup from './DeviceSourceSetup.vue';

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

/** A Mac whose notifications are in that state. Nothing is switched on that can't be read. */
async function opened(provider: NotificationPlatform, status: string, { enabled = false, legacy_scope = false } = {}) {
  const mac = { enabled, status, legacy_scope };
  const page = await mounted(DeviceSourceSetup, {
    props: { provider },
    prepare({ scripted }) {
      scripted.answer('deviceNotifications', (input: DeviceNotificationsInput) => {
        if (input.action === 'configure') mac.enabled = input.enabled! && ['ready', 'unchecked'].includes(mac.status);
        return mac;
      });
    },
  });
  const control = () => page.wrapper.get<HTMLButtonElement>('[role=switch]');
  return {
    ...page,
    mac,
    control,
    shown: () => ({
      on: control().attributes('aria-checked') === 'true',
      text: page.wrapper.get('[role=switch]').element.closest('.switch-row')!.textContent,
      dialog: document.querySelector('[role=dialog]')?.textContent ?? '',
    }),
    async toggle() {
      await control().trigger('click');
      await flushPromises();
    },
    async comeBack() {
      window.dispatchEvent(new Event('focus'));
      await vi.advanceTimersByTimeAsync(100);
    },
  };
}

test.each([
  ['mac-notifications', 'ready', true, 'from this Mac', ''],
  ['mac-notifications', 'permission_required', false, 'from this Mac', 'Full Disk Access'],
  ['mac-notifications', 'store_missing', false, 'Trigger a notification', ''],
  ['iphone-notifications', 'store_missing', false, 'Follow the guide', 'iPhone Mirroring'],
] as const)('%s that are switched on while "%s"', async (provider, status, on, text, dialog) => {
  const { toggle, shown } = await opened(provider, status);
  expect(shown()).toMatchObject({ on: false, dialog: '' });
  await toggle();
  expect(shown()).toEqual({ on, text: expect.stringContaining(text), dialog: expect.stringContaining(dialog) });
  expect(shown().dialog !== '').toBe(dialog !== '');
});

test('what goes wrong with notifications that are on stands beside them', async () => {
  const { mac, shown, comeBack } = await opened('mac-notifications', 'read_failed', {
    enabled: true,
    legacy_scope: true,
  });
  expect(shown()).toMatchObject({ on: true, text: expect.stringMatching(/Could not read.*previous selection/s) });
  Object.assign(mac, { enabled: false, status: 'permission_required' });
  await comeBack();
  expect(shown()).toMatchObject({ on: false, dialog: '' });
});

test('before the first answer nothing can be switched, and an older selection is named', async () => {
  const { wrapper } = await mounted(DeviceSourceSetup, {
    props: { provider: 'mac-notifications' },
    prepare: ({ scripted }) => void scripted.answer('deviceNotifications', () => new Promise(() => {})),
  });
  const { disabled } = wrapper.get<HTMLButtonElement>('[role=switch]').element;
  expect([disabled, wrapper.text().includes('Could not')]).toEqual([true, false]);
  const { shown } = await opened('mac-notifications', 'ready', { enabled: true, legacy_scope: true });
  expect(shown()).toMatchObject({ on: true, text: expect.stringContaining('previous selection') });
});

test('coming back asks only for what is on, or isn’t known yet', async () => {
  const { comeBack, asked, store, scripted, control } = await opened('mac-notifications', 'ready');
  await comeBack();
  expect(asked('deviceNotifications')).toHaveLength(1);
  scripted.answer('deviceNotifications', () => fail('connection_operation_in_progress'));
  store.state.status = { ...store.state.status, authorizationRevision: 9 };
  await flushPromises();
  expect(control().element.disabled).toBe(true);
  scripted.answer('deviceNotifications', () => ({ enabled: false, status: 'ready', legacy_scope: false }));
  await comeBack();
  expect(control().element.disabled).toBe(false);
});
