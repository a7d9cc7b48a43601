import { flushPromises } from '@vue/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ReceiverAppInput, ReceiverAppState } from '../../../../app/lib/contracts/sources/receiver-apps.js';
import { buttonNamed, mounted } from '../../../../test/support/window/mounted.js';
import { fail } from '../../../../test/support/window/scripted/main-process.js';
import FeishuFamilySetup from './FeishuFamilySetup.vue';

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));
afterEach(() => vi.useRealTimers());

/** The scripted account has an app on Feishu already. */
async function opened() {
  const page = await mounted(FeishuFamilySetup, { props: { provider: 'lark' } });
  const asked = (action: string) =>
    page.asked('larkSetup').filter(([input]) => (input as ReceiverAppInput).action === action);
  return {
    ...page,
    asked,
    text: () => document.body.textContent,
    async press(name: string) {
      buttonNamed(name).click();
      await flushPromises();
    },
    async bind(appId: string, secret: string) {
      const tab = page.wrapper.findAll('[role=tab]')[1]!;
      await tab.trigger('mousedown', { button: 0 });
      const [id, hidden] = page.wrapper.findAll('input');
      await id!.setValue(appId);
      await hidden!.setValue(secret);
      await page.wrapper.get('form').trigger('submit');
      await flushPromises();
      return page.wrapper.find<HTMLInputElement>('input[type=password]');
    },
  };
}

const began = (more: Partial<ReceiverAppState> = {}): ReceiverAppState => ({
  pending: true,
  configured: false,
  verificationURL: 'https://accounts.example/code',
  expiresAt: Date.now() + 60_000,
  documents: {},
  authorizationError: '',
  ...more,
});

test('a code that runs out says so, also after the computer has slept', async () => {
  const { press, text, scripted } = await opened();
  await press('Scan the QR code to get started');
  expect(text()).toContain('Scan with Lark to continue');
  const before = scripted.calls.length;
  vi.setSystemTime(Date.now() + 600_000);
  expect(text()).not.toContain('has expired');
  document.dispatchEvent(new Event('visibilitychange'));
  await flushPromises();
  expect(text()).toContain('The QR code has expired');
  expect(scripted.calls).toHaveLength(before);
});

test('however many hints come during a read, one more follows', async () => {
  const { scripted, asked } = await opened();
  let answer = (_: ReceiverAppState) => {};
  scripted.answer('larkSetup', () => new Promise<ReceiverAppState>((done) => (answer = done)));
  const before = asked('status').length;
  scripted.publish('connections.changed', 'feishu');
  expect(asked('status')).toHaveLength(before);
  for (const id of ['lark', undefined, 'lark']) scripted.publish('connections.changed', id);
  for (let passes = 0; passes < 4; passes++) {
    await flushPromises();
    answer(began());
  }
  expect(asked('status')).toHaveLength(before + 2);
});

test('the app that was scanned takes the place of the code, and the focus', async () => {
  const { press, scripted, text } = await opened();
  await press('Scan the QR code to get started');
  const source = { app_id: 'cli_1', display_name: 'Reader', permissions_ready: true };
  scripted.answer('larkSetup', () => ({ ...began(), pending: false, configured: true, source }));
  scripted.publish('connections.changed', 'lark');
  await flushPromises();
  expect(text()).toContain('ready for use');
  expect(document.activeElement?.textContent).toBe('Reader');

  const broken = { ...source, last_error: 'feishu_websocket_failed' };
  scripted.answer('larkSetup', () => ({ ...began(), pending: false, configured: true, source: broken }));
  scripted.publish('connections.changed', 'lark');
  await flushPromises();
  expect(text()).toContain('The connection for Lark events broke off.');
  expect(text()).not.toContain('ready for use');
});

test('only what could be an app is sent, and the secret stays in its field', async () => {
  const { bind, asked, scripted, store, text } = await opened();
  for (const [id, secret] of [
    ['reader', 'secret-secret'],
    ['cli_1', ' short '],
  ] as const) {
    await bind(id, secret);
    expect(asked('bind')).toEqual([]);
  }
  scripted.answer('larkSetup', ({ action }) => (action === 'bind' ? fail('lark_app_verification_10014') : began()));
  expect((await bind(' cli_1 ', 'secret-secret')).element.value).toBe('secret-secret');
  expect(asked('bind')).toEqual([[{ action: 'bind', appId: 'cli_1', secret: 'secret-secret' }]]);
  expect(text()).toContain('10014');
  expect(JSON.stringify(store.state)).not.toContain('secret-secret');
});

test('an unlinked app is gone at once, also if nothing can be read afterwards', async () => {
  const { bind, press, scripted, text, toasts, store } = await opened();
  await bind('cli_1', 'secret-secret');
  await press('Unlink');
  scripted.answer('api', () => fail('network_unavailable'));
  const dialog = document.querySelector('[role=dialog]')!;
  expect(dialog.textContent).toContain('Tavirn');
  dialog.querySelector<HTMLButtonElement>('.danger')!.click();
  await flushPromises();
  expect([text().includes('Connect Lark'), document.querySelector('[role=dialog]')]).toEqual([true, null]);
  expect(toasts.success).toHaveBeenCalledWith('Disconnected from Lark');
  expect(store.state.snapshot!.lark_source).toBeNull();
});
