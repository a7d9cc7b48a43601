import { expect, onTestFinished, test, vi } from 'vitest';
import type { ShellWindow } from '../../shell/shell.js';
import { clearWindowSession } from './window-session.js';

test.each<[string, () => Promise<never>]>([
  ['hangs', () => new Promise(() => {})],
  ['has died', () => Promise.reject(new Error('The window is gone.'))],
])('a page that %s keeps nobody signed in, and is loaded anew', async (_name, runScript) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const loadAgain = vi.fn();
  const window = { runScript, clearCookiesAndCache: async () => {} } as Partial<ShellWindow> as ShellWindow;
  const cleared = clearWindowSession(window, null, loadAgain);
  await vi.advanceTimersByTimeAsync(5000);
  await cleared;
  expect(loadAgain).toHaveBeenCalledOnce();
});
