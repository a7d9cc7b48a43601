import { expect, test } from 'vitest';
import type { Held, ShellWindow } from '../../../shell/shell.js';
import { createAuthorizationReturn } from './authorization-return.js';
import { createMainWindow } from './main-window.js';

function setUp({ developmentURL = '', showFails = false, pending = false } = {}) {
  const state = { startupComplete: true, quitting: false, connected: true };
  const seen = { pages: [] as unknown[], calls: [] as string[] };
  const windows: { destroyed: boolean; close(event: Held): void; navigate(event: Held): void }[] = [];
  const window = createMainWindow({
    shell: {
      app: { packaged: false, applicationFolder: '/app', quit: () => seen.calls.push('quit') },
      createWindow() {
        const made = { destroyed: false, close(_: Held) {}, navigate(_: Held) {} };
        windows.push(made);
        return Object.assign(made, {
          load: async (page: unknown) => void seen.pages.push(page),
          refusePopups() {},
          onClose: (listener: typeof made.close) => (made.close = listener),
          onNavigate: (listener: typeof made.close) => (made.navigate = listener),
        }) as unknown as ShellWindow;
      },
    },
    platform: 'linux',
    presence: {
      hide: () => seen.calls.push('hide'),
      async show() {
        if (showFails) throw new Error('no display');
        seen.calls.push('show');
      },
    },
    bridgeScript: '',
    appearance: () => ({ theme: 'dark', locale: 'en' }),
    developmentURL,
    startupComplete: () => state.startupComplete,
    quitting: () => state.quitting,
    log: async (...line) => void seen.calls.push(line.map((part) => JSON.stringify(part)).join(' ')),
  });
  const { openAuthorizationReturn, windowOpened } = createAuthorizationReturn({
    app: { takeFocus: () => seen.calls.push('takeFocus') },
    platform: 'linux',
    pending,
    mainWindow: window,
    loginSession: { state: { ...state, rejected: false, revision: 1 } },
    quitRequested: () => state.quitting,
    publish: (type) => seen.calls.push(type),
  });
  const close = () => {
    let prevented = false;
    windows.at(-1)!.close({ prevent: () => (prevented = true) });
    return prevented;
  };
  return { window, windows, state, seen, close, openAuthorizationReturn, windowOpened };
}

test('closing hides the window, quits during start-up, and closes only while quitting', () => {
  const { window, windows, state, seen, close } = setUp();
  window.open();
  expect(close()).toBe(true);
  state.startupComplete = false;
  expect(close()).toBe(true);
  state.quitting = true;
  expect(close()).toBe(false);
  expect(seen.calls).toEqual(['hide', 'quit']);

  let prevented = false;
  windows[0]!.navigate({ prevent: () => (prevented = true) });
  expect(prevented).toBe(true);
});

test('showing waits for the first window and replaces one that is gone', () => {
  const { window, windows, seen } = setUp();
  window.show();
  expect([windows.length, seen.calls]).toEqual([0, []]);
  window.open();
  window.show();
  expect(windows.length).toBe(1);
  windows[0]!.destroyed = true;
  expect(window.current()).toBeUndefined();
  window.show();
  expect([windows.length, seen.pages.at(-1)]).toEqual([2, { file: '/app/dist/window/index.html' }]);
});

test('a failure to show is logged', async () => {
  const { window, seen } = setUp({ showFails: true });
  window.open();
  window.show();
  await expect.poll(() => seen.calls).toEqual(['"window" "无法显示窗口" {"error":"window_show_failed"}']);
});

test('a development page comes from this computer only', () => {
  const local = setUp({ developmentURL: 'http://127.0.0.1:5173/' });
  local.window.open();
  expect(local.seen.pages).toEqual([{ address: 'http://127.0.0.1:5173/' }]);
  for (const developmentURL of ['http://127.0.0.1.example/', 'http://localhost:1/', 'page']) {
    const { window, windows } = setUp({ developmentURL });
    expect(() => window.open()).toThrow('invalid_dev_url');
    expect(windows).toEqual([]);
  }
});

test('a return from the browser waits for the first window, and is ignored during a quit', () => {
  const { window, state, seen, openAuthorizationReturn, windowOpened } = setUp({ pending: true });
  openAuthorizationReturn();
  expect(seen.calls).toEqual([]);
  window.open();
  windowOpened();
  windowOpened();
  expect(seen.calls).toEqual(['show', 'connections.changed']);
  state.quitting = true;
  openAuthorizationReturn();
  expect(seen.calls.length).toBe(2);
});
