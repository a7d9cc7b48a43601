import { join } from 'node:path';
import type { Shell, ShellWindow } from '../../../shell/shell.js';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { WindowPresence } from './window-presence.js';

interface Dependencies {
  shell: Pick<Shell, 'createWindow'> & { app: Pick<Shell['app'], 'packaged' | 'applicationFolder' | 'quit'> };
  platform: NodeJS.Platform;
  presence: WindowPresence;
  /** The source text of the window's half of the bridge. */
  bridgeScript: string;
  /** As the user wants it, from the first picture on. */
  appearance(): { theme: 'system' | 'light' | 'dark'; locale: string };
  /** Unpackaged builds may load the page from a server on this computer. */
  developmentURL?: string;
  startupComplete(): boolean;
  quitting(): boolean;
  log: Log;
}

export interface MainWindow {
  /** Undefined before `open` and once the window is gone. */
  current(): ShellWindow | undefined;
  /** True from `open` on. */
  ready(): boolean;
  /** Creates the window for the first time; the shell has to be ready. */
  open(): void;
  /** Begins the page anew. */
  loadAgain(): void;
  /** Brings the window to the front, a new one if need be. Does nothing before `open`. */
  show(): void;
}

export function createMainWindow(deps: Dependencies): MainWindow {
  const { shell, presence } = deps;
  let window: ShellWindow | undefined;
  let ready = false;

  const current = () => (window?.destroyed ? undefined : window);

  const reportFailure = () => void deps.log('window', '无法显示窗口', { error: 'window_show_failed' });

  const page = () => {
    const { packaged, applicationFolder } = shell.app;
    const address = packaged ? undefined : deps.developmentURL;
    if (!address) return { file: join(applicationFolder, 'dist/window/index.html') };
    if (!URL.canParse(address) || new URL(address).hostname !== '127.0.0.1') throw new Failure('invalid_dev_url');
    return { address };
  };

  const create = () => {
    const content = page();
    const appearance = deps.appearance();
    const created = shell.createWindow({
      width: 1140,
      height: 780,
      minWidth: 760,
      minHeight: 560,
      title: 'Tavirn',
      ...(deps.platform === 'darwin' && { hiddenTitleBar: { buttonsX: 16, buttonsY: 18 } }),
      theme: appearance.theme,
      bridgeScript: `var tavirnAppearance = ${JSON.stringify(appearance)};\n${deps.bridgeScript}`,
    });
    created.refusePopups();
    created.onNavigate((event) => event.prevent());
    created.onClose((event) => {
      if (deps.quitting()) return;
      event.prevent();
      if (deps.startupComplete()) presence.hide();
      else shell.app.quit();
    });
    window = created;
    created.load(content).catch(reportFailure);
  };

  const show = async () => {
    if (!current()) create();
    await presence.show();
  };

  return {
    current,
    ready: () => ready,
    open() {
      ready = true;
      create();
    },
    loadAgain: () => void current()?.load(page()).catch(reportFailure),
    show() {
      if (ready) show().catch(reportFailure);
    },
  };
}
