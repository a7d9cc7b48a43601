import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { errorText } from '../../../window/foundation/errors.js';
import { localize } from '../../../window/foundation/translation.js';
import { buttonNamed, type Mounted } from './mounted.js';
import { fail } from './scripted/main-process.js';

/** A button's name, or something else that the user does. */
export type Step = string | ((window: Mounted) => unknown);

export interface RequestCase {
  /** A part of the request as JSON, such as "/gitee/disconnect". */
  request: string;
  open(): Promise<Mounted>;
  /** What leads to the request; the last step sends it. */
  steps: readonly Step[];
  /** How the user tries again, if not by the last step. */
  again?: readonly Step[];
  /** What is said about a failure goes with something else. */
  messageStays?: boolean;
}

const code = 'service_timeout';

async function take(steps: readonly Step[], window: Mounted) {
  for (const step of steps) {
    if (typeof step === 'string') {
      const button = buttonNamed(step);
      expect(button.disabled, `"${step}" can't be pressed`).toBe(false);
      // The kit's tabs follow the mouse button itself.
      button.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, button: 0 }));
      button.click();
    } else await step(window);
    await flushPromises();
  }
}

/** What is typed, ticked and switched on. */
const values = () =>
  [...document.querySelectorAll('input, textarea, [role=switch], [role=checkbox]')].map((field) =>
    field.matches('[role]')
      ? `${field.getAttribute('aria-label')}: ${field.getAttribute('aria-checked')}`
      : (field as HTMLInputElement).value,
  );

/** Each request hangs and fails once, and belongs once to an account that has gone when its answer comes. */
export function testRequests(cases: Record<string, RequestCase>) {
  const rows = Object.entries(cases);

  test.each(rows)('%s: hangs and fails, and works when it is tried again', async (_, { request, open, ...row }) => {
    const window = await open();
    const { scripted, toasts } = window;
    await take(row.steps.slice(0, -1), window);
    const before = values();
    const first = scripted.hold(request, code);
    await take(row.steps.slice(-1), window);
    expect(first.asked).toBe(true);
    expect(values()).toEqual(before);

    first.release();
    await flushPromises();
    const told = () => JSON.stringify(toasts.error.mock.calls) + document.body.textContent;
    const message = localize(errorText(code));
    expect(told()).toContain(message);
    expect(toasts.success).not.toHaveBeenCalled();
    expect(values()).toEqual(before);

    toasts.error.mockClear();
    const second = scripted.hold(request);
    await take(row.again ?? row.steps.slice(-1), window);
    expect(second.asked).toBe(true);
    second.release();
    await flushPromises();
    if (!row.messageStays) expect(told()).not.toContain(message);
    expect(toasts.error).not.toHaveBeenCalled();
  });

  test.each(rows)('%s: says nothing to another account', async (_, { request, open, steps }) => {
    for (const failure of [undefined, code]) {
      const window = await open();
      const { scripted, store, toasts, wrapper } = window;
      await take(steps.slice(0, -1), window);
      const held = scripted.hold(request, failure);
      await take(steps.slice(-1), window);
      expect(held.asked).toBe(true);
      scripted.connections.show('empty');
      scripted.update({ accountScope: 'b2'.repeat(32), changeScope: '["b2",9,9]', authorizationRevision: 9 });
      await store.pollStatus();
      // The window starts afresh on its first page.
      wrapper.unmount();
      await flushPromises();
      const shown = () => JSON.stringify({ ...store.state, busy: {} });
      const before = shown();
      const sent = scripted.calls.length;
      toasts.success.mockClear();
      toasts.error.mockClear();
      held.release();
      await flushPromises();
      expect(shown()).toBe(before);
      expect([...toasts.success.mock.calls, ...toasts.error.mock.calls]).toEqual([]);
      const changes = scripted.calls.slice(sent).filter(([name, , data]) => name === 'openURL' || data !== undefined);
      expect(changes).toEqual([]);
    }
  });
}

/** What has worked isn't told as a failure because nobody could read the connections afterwards. */
export function testFollowUps(cases: Record<string, RequestCase>) {
  test.each(Object.entries(cases))('%s: has worked, whatever is read afterwards', async (_, { open, steps }) => {
    const window = await open();
    const { scripted, store, toasts } = window;
    await take(steps.slice(0, -1), window);
    scripted.answerPath('/api/v1/state', () => fail(code));
    await take(steps.slice(-1), window);
    expect(Object.keys(store.state.errors).filter((name) => name !== 'snapshot')).toEqual([]);
    const about = toasts.error.mock.calls.map(([title]) => title as string);
    expect(about.filter((title) => title !== localize('刷新连接状态失败'))).toEqual([]);
  });
}
