import type { ProfileView } from '../../lib/contracts/profile.js';
import { partition } from '../../lib/domain/account/account-scope.js';
import type { ShellWindow } from '../../shell/shell.js';

/** Milliseconds. Nobody is held in an account by a page that hangs. */
const patience = 5000;

/**
 * What the page itself keeps of an account goes with its sign-out; the lasting part only with a reset. A page that
 * doesn't answer is loaded anew, and asked once more without anybody waiting.
 */
export async function clearWindowSession(
  window: ShellWindow | undefined,
  reset: ProfileView | null,
  loadAgain: () => void,
): Promise<void> {
  if (!window) return;
  const clearing = async () => {
    if (reset) {
      const order = `tavirn:integration-order:${partition(reset)}`;
      await window.runScript(`localStorage.removeItem(${JSON.stringify(order)})`);
    }
    await window.runScript('sessionStorage.clear()');
    await window.clearCookiesAndCache();
  };
  let limit: NodeJS.Timeout | undefined;
  const late = new Promise<false>((done) => (limit = setTimeout(() => done(false), patience)));
  const cleared = clearing().then(
    () => true,
    () => false,
  );
  if (!(await Promise.race([cleared, late]))) {
    loadAgain();
    clearing().catch(() => {});
  }
  clearTimeout(limit);
}
