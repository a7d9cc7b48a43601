import type { ShellApp } from '../../../shell/shell.js';
import type { LoginSession } from '../../contracts/account.js';
import type { PublishChange } from '../../contracts/app-change.js';
import type { MainWindow } from './main-window.js';

interface Dependencies {
  app: Pick<ShellApp, 'takeFocus'>;
  platform: NodeJS.Platform;
  /** The application was started by such a return. */
  pending: boolean;
  mainWindow: Pick<MainWindow, 'ready' | 'show'>;
  loginSession: Pick<LoginSession, 'state'>;
  quitRequested(): boolean;
  publish: PublishChange;
}

/** Comes to the front when the browser returns from a sign-in or a platform's authorization. */
export function createAuthorizationReturn(deps: Dependencies) {
  let pending = deps.pending;

  const openAuthorizationReturn = () => {
    if (deps.quitRequested()) return;
    pending = !deps.mainWindow.ready();
    if (pending) return;
    deps.mainWindow.show();
    if (deps.platform === 'darwin') deps.app.takeFocus();
    if (deps.loginSession.state.connected) deps.publish('connections.changed');
  };

  return {
    openAuthorizationReturn,
    /** For the first window: catches up on a return that came before it. */
    windowOpened() {
      if (pending) openAuthorizationReturn();
    },
  };
}
