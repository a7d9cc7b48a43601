import { flushPromises } from '@vue/test-utils';
import { expect, test, vi } from 'vitest';
import { mounted } from '../../../test/support/window/mounted.js';
import { fail, type ScriptedMain } from '../../../test/support/window/scripted/main-process.js';
import { reminderTarget } from '../../../test/support/window/scripted/reminder-data.js';
import NotificationsView from './NotificationsView.vue';

type Reminders = Parameters<ScriptedMain['reminders']['set']>[0];

async function reminders(status: Reminders = {}) {
  const page = await mounted(NotificationsView, {
    prepare({ store, scripted }) {
      store.state.page = 'notifications';
      scripted.reminders.set(status);
    },
  });
  const { wrapper } = page;
  const press = async (name: string) => {
    page.button(name).click();
    await flushPromises();
  };
  return {
    ...page,
    press,
    text: () => wrapper.text(),
    requests: () => page.asked('notifications').map(([input]) => input as Record<string, unknown>),
    isDisabled: (name: string) => page.button(name).disabled,
    choose: async (title: string) => {
      await wrapper
        .findAll('[role=radio]')
        .find((card) => card.text().includes(title))!
        .trigger('click');
      await flushPromises();
    },
    type: (text: string) => wrapper.find('.lookup input').setValue(text),
  };
}

const saved = { enabled: true, targets: [reminderTarget] };
const save = 'Save Configuration';

test('reminders start once a person was found, chosen and saved', async () => {
  const { press, type, choose, isDisabled, requests, text } = await reminders();
  await press('Enable message notifications');
  expect([isDisabled(save), isDisabled('Search'), text().includes('Cancel')]).toEqual([true, true, false]);
  await type('+86 (138) 0000-1001');
  await press('Search');
  expect(requests().at(-1)).toMatchObject({ action: 'lookup', kind: 'existing', mobile: '+8613800001001' });
  expect(isDisabled(save)).toBe(true);
  await choose('Feishu member');
  await choose('All New Events');
  // Somebody else is meant now.
  await type('ana@example.com');
  expect([isDisabled(save), text().includes('Feishu member')]).toEqual([true, false]);
  await press('Search');
  await choose('Feishu member');
  await press(save);
  expect(requests().at(-1)).toMatchObject({
    action: 'save',
    kind: 'existing',
    provider: 'feishu',
    choice: 'found',
    settings: { enabled: true, scope: 'all', template: 'detail' },
  });
  expect(text()).toContain('Sent from this computer');
});

test('what was chosen outlives a failed save and the reading after it', async () => {
  const { press, choose, requests, scripted, text } = await reminders(saved);
  await choose('All New Events');
  await choose('Concise');
  scripted.answer('notifications', () => fail('notification_sender_busy'));
  await press(save);
  expect(text()).toContain('The notification is being processed');
  scripted.answer('notifications', scripted.reminders.answer);
  await press('Retry');
  await press(save);
  expect(requests().at(-1)).toEqual({ action: 'policy', enabled: true, scope: 'all', template: 'compact' });
  expect(text()).not.toContain(save);
});

test('a test that lacks a permission leads to the app, until one arrives', async () => {
  const { press, scripted, text, toasts } = await reminders(saved);
  scripted.answer('notifications', (input) =>
    input.action === 'test' ? fail('feishu_message_permission_99991672') : scripted.reminders.answer(input),
  );
  await press('Send Test');
  expect(text()).toContain('permission to send messages（99991672）');
  expect(text()).not.toContain('Retry');
  await press('Open the sending app in Feishu Open Platform');
  expect(scripted.calls.at(-1)).toEqual(['openURL', `https://open.feishu.cn/app/${reminderTarget.appId}`]);
  scripted.answer('notifications', scripted.reminders.answer);
  await press('Send Test');
  expect(text()).not.toContain('99991672');
  expect(toasts.success).toHaveBeenCalledWith('Test message sent. Check Feishu.', { id: 'notification-test' });
});

test('of several recipients all but one have to go, each with a second press', async () => {
  const other = { ...reminderTarget, id: '2'.repeat(64) };
  const { press, requests, isDisabled } = await reminders({ targets: [reminderTarget, other] });
  expect(['Enable message notifications', 'Send Test', 'Edit'].map(isDisabled)).toEqual([true, true, true]);
  await press('Delete');
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  await flushPromises();
  await press('Delete');
  expect(requests().map(({ action }) => action)).toEqual(['status']);
  await press('Confirm Deletion');
  expect(requests().at(-1)).toEqual({ action: 'remove', id: reminderTarget.id });
  await press('Enable message notifications');
  expect(isDisabled('Send Test')).toBe(false);
});

test('an answer about another app is dropped, and one that is too old says so', async () => {
  const { press, type, scripted, text, wrapper } = await reminders({ applications: [] });
  await press('Enable message notifications');
  const [appId, secret] = wrapper.findAll('.credentials input');
  await appId!.setValue('cli_garden');
  await secret!.setValue('secret');
  await type('ana@example.com');
  let answer = (_: object) => {};
  scripted.answer('notifications', () => new Promise((done) => (answer = done)));
  await press('Search');
  await appId!.setValue('cli_meadow');
  answer({ token: 'late', name: 'Ana' });
  await flushPromises();
  expect(text()).not.toContain('Feishu member');

  vi.useFakeTimers();
  scripted.answer('notifications', () => ({ token: 'found', name: 'Ana', expiresAt: Date.now() + 1000 }));
  wrapper
    .find('.lookup input')
    .element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true }));
  expect(text()).not.toContain('Searching');
  await press('Search');
  expect(text()).toContain('Feishu member');
  await vi.advanceTimersByTimeAsync(1001);
  vi.useRealTimers();
  expect(text()).toContain('The search results have expired');
});

test('the stored secret of an app is used until it is replaced', async () => {
  const { press, type, isDisabled, wrapper } = await reminders({ targets: [{ ...reminderTarget, kind: 'app' }] });
  await press('Enable message notifications');
  await press('Edit');
  await type('ana@example.com');
  expect(isDisabled('Search')).toBe(false);
  await press('Replace');
  expect(isDisabled('Search')).toBe(true);
  await wrapper.find('input[type=password]').setValue('new');
  expect(isDisabled('Search')).toBe(false);
});
