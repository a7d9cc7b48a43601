import type { ProfileView } from '../../lib/contracts/profile.js';
import { partition } from '../../lib/domain/account/account-scope.js';
import type { ShellWindow } from '../../shell/shell.js';

/** What the page itself keeps of an account goes with its sign-out; the lasting part only with a reset. */
export async function clearWindowSession(window: ShellWindow | undefined, reset: ProfileView | null): Promise<void> {
  if (!window) return;
  if (reset) {
    const order = `tavirn:integration-order:${partition(reset)}`;
    await window.runScript(`localStorage.removeItem(${JSON.stringify(order)})`);
  }
  await window.runScript('sessionStorage.clear()');
  await window.clearCookiesAndCache();
}
