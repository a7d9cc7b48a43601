/*
 * Mounts the whole settings window against a scripted main process and checks what people see and
 * which requests go out. Each test starts with `opened`, which shows one section and hands back
 * the store, the scripted answers and helpers to press buttons by their label. `scripted.answer`
 * replaces the answer to a request from then on, and `asked` gives the arguments of the calls made
 * so far. Many tests hold back or fail an answer to look at the state in between.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import { mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import DateRangeFilter from '../../components/fields/DateRangeFilter.vue';
import type { SettingsSection } from '../../foundation/state.js';
import { displayLanguage } from '../../foundation/translation.js';
import SettingsView from './SettingsView.vue';

/**
 * Mounts the view and switches to the section through the store, as `state.settings` decides what
 * is open; '' stands for closed. Both helpers flush pending promises, so that a test can look at
 * the result right after awaiting them.
 */
async function opened(section: SettingsSection) {
  const window = await mounted(SettingsView);
  const open = async (next: SettingsSection) => {
    window.store.state.settings = next;
    await flushPromises();
  };
  await open(section);
  const press = async (name: string) => {
    window.button(name).click();
    await flushPromises();
  };
  // A confirmation opens on top of the settings dialog, so the last dialog in the document is the
  // one in front. It is looked up anew on each call, because dialogs come and go during a test.
  const dialog = () => [...document.querySelectorAll('[role=dialog]')].at(-1)!;
  return { ...window, ...window.store, open, press, shown: () => dialog().textContent };
}

test('signing out ends at the sign-in screen; if it fails the question stays and says why', async () => {
  const { state, scripted, press, button, shown } = await opened('account');
  scripted.answer('disconnect', () => fail('connection_operation_in_progress'));
  await press('Log Out');
  await press('Log out');
  expect(shown()).toContain('Another connection operation is in progress');

  // The answer stays pending until `finish` runs, which gives the test time to see both buttons
  // disabled. The status turns to disconnected only after that.
  let finish = () => {};
  const done = new Promise<void>((resolve) => (finish = resolve));
  scripted.answer('disconnect', () => done.then(() => scripted.update({ connected: false })));
  await press('Log out');
  expect([button('Cancel').disabled, button('Cleaning up securely…').disabled]).toEqual([true, true]);
  finish();
  await flushPromises();
  expect([state.status.connected, state.settings]).toEqual([false, '']);
});

test('a reset concerns the login that the user was asked about', async () => {
  const { scripted, store, press, asked } = await opened('storage');
  const revision = store.state.status.authorizationRevision;
  await press('Reset Integration Configuration');
  // The login changes between the question and the confirmation. The request must still carry the
  // revision from when the question was asked, so that the service can refuse it instead of
  // resetting another login.
  store.state.status.authorizationRevision = 99;
  scripted.answer('clearCredentials', () => fail('selected_service_or_space_changed'));
  await press('Reset local data');
  expect(asked('clearCredentials')).toEqual([[{ confirm: true, authorization_revision: revision }]]);
});

test('clearing the history reads the sizes again', async () => {
  const { press, shown, asked, toasts } = await opened('storage');
  expect(shown()).toContain('46.3 MiB');
  await press('Clear event history');
  await press('Clear history');
  expect(asked('clearEventHistory')).toHaveLength(1);
  // Once when the section opened and once after the history was cleared.
  expect(asked('storage')).toHaveLength(2);
  expect(toasts.success.mock.calls[0]![0]).toBe('Local event history cleared');
  expect(shown()).not.toContain('Clear local event history?');
});

test('what is being read, or could not be, is neither nothing nor zero', async () => {
  const { scripted, open, shown, press, toasts } = await opened('general');
  for (const [section, request, zero, read] of [
    ['diagnostics', 'logs', /no diagnostic logs|0 entries/i, 'Total: 2'],
    ['storage', 'storage', /0 KiB/, '46.3 MiB'],
  ] as const) {
    // The regular answer is fetched before it is replaced, so that the retry below can succeed
    // with it.
    const { tavirn } = scripted;
    const answer = await tavirn[request]({});
    let refuse = (_: Error) => {};
    // Neither resolved nor rejected until `refuse` is called, which keeps the section in its
    // loading state for the checks that follow.
    scripted.answer(request, () => new Promise((_, reject) => (refuse = reject)));
    await open(section);
    expect(shown()).toContain('Loading…');
    expect(shown()).not.toMatch(zero);
    refuse(new Error('disk_read_failed'));
    await flushPromises();
    expect(shown()).toContain('disk_read_failed');
    expect(shown()).not.toMatch(/Loading/);
    expect(shown()).not.toMatch(zero);
    scripted.answer(request, () => answer);
    await press('Retry');
    expect(shown()).toContain(read);
  }
  // The failure is shown inside the section, with its retry button, and must not appear as a toast
  // as well.
  expect(toasts.error).not.toHaveBeenCalled();
});

test('a section that is opened again during its read reads once more, for what it is opened for now', async () => {
  const { scripted, open, openDiagnostics, shown, asked } = await opened('');
  for (const [section, request, read] of [
    ['storage', 'storage', '46.3 MiB'],
    ['diagnostics', 'logs', 'Total: 2'],
  ] as const) {
    // Holds the first read while the section is closed and opened again. The command is still busy
    // then, so the second request has to wait and must not get lost.
    const first = scripted.hold(`["${request}"`);
    await open(section);
    await open('');
    if (section === 'diagnostics') openDiagnostics({ task: 'task-7' });
    else await open(section);
    first.release();
    await flushPromises();
    expect(shown()).toContain(read);
  }
  // Two reads of the log: the first without a task, the second with the task that the section was
  // reopened for, not a repeat of the old query.
  expect(asked('logs').map(([query]) => (query as { task: string }).task)).toEqual(['', 'task-7']);
});

test('a day of the log is the day of this computer', async () => {
  // Fixes the time zone, as the expected times below depend on it; the stub is removed when the
  // test finishes.
  vi.stubEnv('TZ', 'Asia/Shanghai');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { wrapper, press, asked } = await opened('diagnostics');
  const range = wrapper.findComponent(DateRangeFilter);
  for (const end of ['from', 'to']) range.vm.$emit(`update:${end}`, '2026-03-05');
  await press('Search');
  // Midnight of 5 March in Shanghai, at UTC+8, is 16:00 UTC on 4 March. Both ends carry the start
  // of the chosen day.
  expect(asked('logs').at(-1)).toMatchObject([{ from: '2026-03-04T16:00:00.000Z', to: '2026-03-04T16:00:00.000Z' }]);
});

test('the window follows another language at once', async () => {
  const { changePreferences, shown } = await opened('general');
  await changePreferences({ locale: 'zh-CN' });
  expect(shown()).toContain('登录时启动');
  // The language is shared by the whole module, so the tests after this one would otherwise look
  // for English labels in a Chinese window.
  displayLanguage.value = 'en';
});

test('an own service has neither plan nor allowance', async () => {
  const { state, shown } = await opened('account');
  expect(shown()).toContain('Annual Subscription');
  state.status.mode = 'self';
  await flushPromises();
  expect(shown()).toContain('no official usage limits');
  expect(shown()).not.toMatch(/Your plan|Collaboration Events|Current plan/);
});

test('the log opens at the task that another screen asked about', async () => {
  const { open, openDiagnostics, scripted, asked, press, shown, button } = await opened('about');
  // With 31 entries in total there is a second page and no third, which is why the button for the
  // next page is disabled after one press.
  const page = (total: number) => ({ items: [{ message: 'm' }], total, pageBytes: 1, bytes: 1, pageToken: 't' });
  scripted.answer('logs', () => page(31));
  const lastQuery = () => asked('logs').at(-1)![0] as object;
  openDiagnostics({ task: 'task-7', module: '', result: { status: '投递失败', error: 'runtime_busy' } });
  await flushPromises();
  expect(lastQuery()).toMatchObject({ task: 'task-7', exactTask: true, page: 0 });
  expect(shown()).toContain('runtime_busy');

  await press('Next Page');
  expect(lastQuery()).toMatchObject({ page: 1 });
  expect(button('Next Page').disabled).toBe(true);

  // A search typed by hand is no longer tied to the task from the other screen: the match is loose
  // again, the paging starts over and the error that came along disappears.
  const field = document.querySelector<HTMLInputElement>('[aria-label="Task ID"]')!;
  field.value = 'task';
  field.dispatchEvent(new Event('input'));
  await press('Search');
  expect(lastQuery()).toMatchObject({ task: 'task', exactTask: false, page: 0 });
  expect(shown()).not.toContain('runtime_busy');

  // Plain reopening keeps the last search, while each call of `openDiagnostics` below replaces it,
  // including the fields it doesn't name: asking for a module alone empties the task.
  await open('general');
  await open('diagnostics');
  expect(lastQuery()).toMatchObject({ task: 'task', exactTask: false });

  openDiagnostics({ module: 'bridge' });
  await flushPromises();
  expect(lastQuery()).toMatchObject({ task: '', module: 'bridge' });
  await open('general');
  openDiagnostics({ task: 'task-8' });
  await flushPromises();
  expect(lastQuery()).toMatchObject({ task: 'task-8', exactTask: true });
});

test('an export that the user called off is no success', async () => {
  const { press, scripted, toasts, asked } = await opened('diagnostics');
  // A cancelled export resolves like a successful one, so the view has to look at the answer
  // before it reports success.
  scripted.answer('exportLogs', () => ({ canceled: true }));
  await press('Export this page');
  expect(asked('exportLogs')).toEqual([[{ scope: 'page', pageToken: 'token-1' }]]);
  expect(toasts.success).not.toHaveBeenCalled();
  scripted.answer('exportLogs', () => ({ ok: true }));
  await press('Export Full Logs');
  expect(toasts.success).toHaveBeenCalledOnce();
});

test('a build that cannot update itself says so when asked; an offered update opens', async () => {
  const { state, press, shown } = await opened('about');
  expect(shown()).not.toContain('install updates manually');
  await press('Check for updates');
  expect(shown()).toContain('install updates manually');
  // Puts an update on offer directly in the state. Pressing the button then closes the settings
  // and opens the update dialog in their place.
  state.applicationUpdate = { state: 'downloading', manual: false, message: '', version: '0.2.0' };
  await flushPromises();
  await press('Update Now');
  expect(state).toMatchObject({ settings: '', applicationUpdateOpen: true });
});
