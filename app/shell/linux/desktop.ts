import { join } from 'node:path';
import type { KeyringChange } from '../../lib/contracts/account.js';
import { Failure } from '../../lib/contracts/failure.js';
import { createListeners } from '../listeners.js';
import type { Dialogs, Held, Sender, Shell, ShellWindow } from '../shell.js';
import { createHelper, type HelperEvent } from './helper.js';
import { createLinuxTray, type LinuxTray } from './tray.js';
import { createLinuxWindow, type LinuxWindow } from './window.js';

interface Dependencies {
  /** "main.js" of the gjs helper, as a real file beside its modules. */
  helperFile: string;
  settings: { id: string; name: string; icon: string; developing: boolean; hardwareAcceleration: boolean };
  environment: NodeJS.ProcessEnv;
  now: () => number;
  dataFolder: () => string;
  held: (notify: (event: Held) => void) => boolean;
  windowFocused: () => void;
  windowClosed: () => void;
  /** By the desktop or with a key. */
  quitAsked: () => void;
  /** The window can't open here, or the user's session has ended around us. */
  unavailable: () => void;
  report: (line: string) => void;
}

const missing = new Map([
  ['sandbox', "User namespaces aren't available, so the window's page runs without its sandbox."],
  ['session-bus', 'There is no session bus, so there are no tray icon and no notifications.'],
  ['display', 'There is no display to open the window on.'],
]);

const installation = 'sudo apt install gjs gir1.2-webkit2-4.1 gir1.2-dbusmenu-glib-0.4';

/** Window, tray, dialogs and what else the helper process does for the application. */
export function createLinuxDesktop(deps: Dependencies) {
  const handlers = new Map<string, (sender: Sender, ...args: any[]) => unknown>();
  const resumed = createListeners();
  const keyringChanged = createListeners<[KeyringChange]>();
  const noticeClicks = new Map<number, () => void>();
  const reported = new Set<string>();
  let windows: LinuxWindow[] = [];
  let tray: LinuxTray | undefined;
  let opened = 0;
  let noticed = 0;
  let showsNotices = false;

  const helper = createHelper({
    command: ['gjs', '-m', deps.helperFile, JSON.stringify(deps.settings)],
    environment: deps.environment,
    now: deps.now,
    heard,
    replaced() {
      tray?.openAgain();
      for (const window of windows) window.openAgain();
    },
    lost(how) {
      if (!reported.has('display')) {
        deps.report(
          how === 'never-started'
            ? `The window can't open. It needs gjs, WebKitGTK 4.1 and Dbusmenu; on Debian: ${installation}`
            : "The window's helper program (gjs) ended and can't be started again.",
        );
      }
      for (const window of [...windows]) window.lost();
      if (how === 'never-started') deps.unavailable();
    },
  });

  function heard(event: HelperEvent): void {
    if (event.from) return windows.find(({ id }) => id === event.from)?.heard(event);
    switch (event.event) {
      case 'missing':
        return tellMissing(event.what as string);
      case 'quitAsked':
        return deps.quitAsked();
      case 'resumed':
        return resumed.tell();
      case 'keyring':
        return keyringChanged.tell(event.change as KeyringChange);
      case 'notices':
        showsNotices = true;
        return;
      case 'noticeClicked':
        return noticeClicks.get(event.notice as number)?.();
      case 'noticeClosed':
        noticeClicks.delete(event.notice as number);
        return;
      default:
        tray?.heard(event);
    }
  }

  function tellMissing(what: string): void {
    if (!reported.has(what)) deps.report(missing.get(what) ?? what);
    reported.add(what);
  }

  async function answer(channel: string, sender: Sender, args: unknown[]): Promise<unknown> {
    const handler = handlers.get(channel);
    if (!handler) throw new Failure('unknown_request');
    return handler(sender, ...args);
  }

  helper.start();

  const idOf = (window: ShellWindow) => windows.find((entry) => entry.window === window)?.id;
  const dialogs: Dialogs = {
    openFile: (window, options) => helper.ask('dialogs', 'openFile', { from: idOf(window), ...options }),
    async saveFile(window, options) {
      const path = (await helper.ask('dialogs', 'saveFile', { from: idOf(window), ...options })) as string | null;
      return path === null ? { canceled: true } : { canceled: false, path };
    },
    ask: (window, options) => helper.ask('dialogs', 'ask', { from: idOf(window), ...options }),
  };

  const pieces: Pick<
    Shell,
    'createWindow' | 'requests' | 'createTray' | 'dialogs' | 'clipboard' | 'notices' | 'keyring' | 'power'
  > = {
    createWindow(options) {
      helper.start();
      const id = `window-${++opened}`;
      const made = createLinuxWindow({
        id,
        helper,
        options,
        storage: join(deps.dataFolder(), 'window'),
        answer,
        held: deps.held,
        focused: deps.windowFocused,
        closed() {
          windows = windows.filter((window) => window.id !== id);
          deps.windowClosed();
        },
        now: deps.now,
        report: deps.report,
      });
      windows.push(made);
      return made.window;
    },
    requests: { answer: (channel, handler) => void handlers.set(channel, handler) },
    createTray(icon) {
      tray = createLinuxTray({ helper, icon });
      return tray.tray;
    },
    dialogs,
    clipboard: { writeText: (text) => helper.tell('desktop', 'copy', text) },
    notices: {
      supported: () => showsNotices,
      show(notice) {
        noticeClicks.set(++noticed, () => notice.clicked());
        helper.tell('desktop', 'notify', { notice: noticed, title: notice.title, body: notice.body });
      },
    },
    keyring: { changed: keyringChanged.add },
    power: { resumed: resumed.add },
  };

  return { pieces, windows: () => windows, stop: () => helper.stop() };
}
