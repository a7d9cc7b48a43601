import type { Shell, ShellWindow } from '../../../shell/shell.js';
import type { Now, TimerHandle, Timers } from '../../contracts/time.js';

/** macOS ignores the hiding of a Dock icon that follows another within a second. */
const dockSpacing = 1100;

interface Dependencies {
  /** macOS only. */
  dock?: Pick<NonNullable<Shell['dock']>, 'show' | 'hide'>;
  currentWindow: () => ShellWindow | undefined;
  /** False while the Dock icon is the only way back to the window. */
  canHideDock?: () => boolean;
  now: Now;
  schedule: Timers['setTimeout'];
  cancel: Timers['clearTimeout'];
}

export interface WindowPresence {
  hide(): void;
  show(): Promise<void>;
}

/** Shows and hides the window, and the Dock icon with it. */
export function createWindowPresence(deps: Dependencies): WindowPresence {
  const { dock, currentWindow, canHideDock = () => true } = deps;
  let visible = true;
  let revision = 0;
  let lastDockHide = -Infinity;
  let pending: TimerHandle | undefined;

  const cancelDockHide = () => {
    if (pending) deps.cancel(pending);
    pending = undefined;
  };

  const hideDock = () => {
    pending = undefined;
    if (visible || !canHideDock()) return;
    lastDockHide = deps.now();
    dock?.hide();
  };

  const hideDockWhenPossible = () => {
    cancelDockHide();
    if (!dock || !canHideDock()) return;
    const wait = lastDockHide + dockSpacing - deps.now();
    if (wait > 0) pending = deps.schedule(hideDock, wait);
    else hideDock();
  };

  return {
    hide() {
      visible = false;
      revision++;
      currentWindow()?.hide();
      hideDockWhenPossible();
    },

    async show() {
      visible = true;
      const request = ++revision;
      cancelDockHide();
      const window = currentWindow();
      if (!window || window.destroyed) return;
      if (window.minimized) window.restore();
      window.show();
      await dock?.show();
      if (request === revision) window.focus();
      else if (!visible) hideDockWhenPossible();
    },
  };
}
