/*
 * Plays the desktop for the application in tests. The application calls into `shell`, which
 * records what it did and keeps the windows, trays and updaters it created; the test reaches the
 * latest of each through getters. Control flows back when the test raises events, closes a window
 * or asks as the page would. Windows share one map of request handlers and one set of application
 * events, so they answer and end together. Dialogs take their answers from queues that the test
 * has to fill before the dialog comes up.
 */
import { createTavirn } from '../../app/shell/page-side/tavirn.js';
import { decode, encode } from '../../app/shell/page-side/codec.js';
import type { KeyringChange } from '../../app/lib/contracts/account.js';
import { codeOf, Failure } from '../../app/lib/contracts/failure.js';
import { createAppEvents } from '../../app/shell/platform/app-events.js';
import type {
  BridgeSide,
  Held,
  Off,
  Sender,
  Shell,
  ShellTray,
  ShellUpdater,
  ShellWindow,
  TrayItem,
  UpdaterEvent,
  WindowOptions,
} from '../../app/shell/shell.js';
import { testVault } from './vault.js';

export interface ScriptedShellOptions {
  dataFolder: string;
  macOS?: boolean;
  packaged?: boolean;
  applicationFolder?: string;
  resourcesFolder?: string;
  /** Runs the scripts that agents start. */
  executable?: string;
  languages?: string[];
  /** False: another instance runs. */
  firstInstance?: boolean;
  handlesScheme?: boolean;
  /** Hand one in to start a second application on the files of the first. */
  vault?: ReturnType<typeof testVault>;
  fetch?: typeof globalThis.fetch;
}

type Handler = (sender: Sender, ...args: any[]) => unknown;
/**
 * Takes a value through the page-side codec and back. Requests, their results and pushes all pass
 * through here, so a test meets whatever the codec does to them.
 */
const copy = <Value>(value: Value) => decode(encode(value)) as Value;

/**
 * A shell without a desktop: the whole application runs on it, on every platform. What the application did can be
 * read from it, and what users, desktop and window do comes from the test.
 */
export function createScriptedShell(options: ScriptedShellOptions) {
  const { packaged = false, macOS = false, applicationFolder = process.cwd() } = options;
  const resourcesFolder = options.resourcesFolder ?? applicationFolder;
  // Shared with each window by reference, so a handler registered after a window was created still
  // answers it. A second registration for a channel replaces the first.
  const handlers = new Map<string, Handler>();
  const windows: ScriptedWindow[] = [];
  const trays: ScriptedTray[] = [];
  const resumed = listeners<[]>();
  const keyringChanged = listeners<[KeyringChange]>();
  const vault = options.vault ?? testVault();
  const updaters: ScriptedUpdater[] = [];
  /** What the application did to the desktop. */
  const done = {
    copied: [] as string[],
    openedAddresses: [] as string[],
    notices: [] as { title: string; body: string; clicked(): void }[],
    dialogs: [] as { kind: keyof Answers; options: unknown }[],
    openAtLogin: undefined as boolean | undefined,
    tookFocus: 0,
    startsAgain: 0,
    dockIcon: undefined as string | undefined,
    dockVisible: macOS,
  };
  /** Answers to the coming dialogs, in order. Without one the user turns away. */
  const answers: Answers = { openFile: [], saveFile: [], ask: [] };

  // Assigned while the promise below is constructed, because its executor runs at once; it is
  // therefore set before any event can end the application.
  let end: (code: number) => void;
  const ended = new Promise<number>((resolve) => (end = resolve));
  // The events get the live array. A closed window stays in it and is only marked as destroyed.
  const events = createAppEvents({ windows: () => windows, end: (code) => end(code) });

  // Records the dialog, then takes the next scripted answer of its kind. Only undefined counts as
  // no answer, whereas null is a real one: with `ask` holding [2], the first dialog yields 2 and
  // the second the cancel button. A function is called when its dialog comes up, not earlier, so a
  // test can act or wait at that moment.
  async function answered<Kind extends keyof Answers>(kind: Kind, asked: unknown, otherwise: Value<Kind>) {
    done.dialogs.push({ kind, options: asked });
    const next = answers[kind].shift() as Value<Kind> | (() => Value<Kind> | Promise<Value<Kind>>) | undefined;
    if (next === undefined) return otherwise;
    return typeof next === 'function' ? next() : next;
  }

  const shell: Shell = {
    app: {
      packaged,
      applicationFolder,
      resourcesFolder,
      unpackedFolder: applicationFolder,
      executable: options.executable ?? process.execPath,
      startCommand: [process.execPath],
      scriptModeVariable: 'DESKTOP_RUN_SCRIPT',
      name: '',
      dataFolder: options.dataFolder,
      ready: async () => {},
      takeInstanceLock: async () => ((options.firstInstance ?? true) ? 'taken' : 'handed-over'),
      preferredLanguages: () => options.languages ?? ['en'],
      // Without an explicit option the answer follows `packaged`, so an unpackaged application
      // doesn't handle the scheme by default.
      handlesScheme: () => options.handlesScheme ?? packaged,
      displayLost: false,
      setOpenAtLogin: (enabled) => void (done.openAtLogin = enabled),
      // False until the application has switched it on, while `done.openAtLogin` is still
      // undefined, so a test can tell "never set" from "switched off".
      opensAtLogin: () => done.openAtLogin === true,
      takeFocus: () => void done.tookFocus++,
      quit: events.quit,
      exit: events.exit,
      startAgainAfterExit: () => void done.startsAgain++,
      on: events.on,
    },
    createWindow(windowOptions) {
      const window = createScriptedWindow(windowOptions, handlers, events);
      windows.push(window);
      return window.shellWindow;
    },
    requests: { answer: (channel, handler) => void handlers.set(channel, handler) },
    createTray() {
      const tray = createScriptedTray();
      trays.push(tray);
      return tray.shellTray;
    },
    dialogs: {
      openFile: (_window, asked) => answered('openFile', asked, null),
      saveFile: (_window, asked) => answered('saveFile', asked, { canceled: true }),
      ask: (_window, asked) => answered('ask', asked, asked.cancelButton),
    },
    clipboard: { writeText: (text) => void done.copied.push(text) },
    notices: { supported: () => true, show: (notice) => void done.notices.push(notice) },
    openAddress: async (address) => void done.openedAddresses.push(address),
    vault,
    power: { resumed: resumed.add },
    fetch: options.fetch ?? globalThis.fetch,
    updater() {
      // Each call makes another updater with its own listeners and calls; the `updater` getter
      // below shows only the latest.
      const updater = createScriptedUpdater();
      updaters.push(updater);
      return updater;
    },
  };
  // Exactly one of the two is added: `keyring` outside macOS, `dock` on it. The other property is
  // missing altogether, so its presence tells the platforms apart.
  if (!macOS) shell.keyring = { changed: keyringChanged.add };
  else {
    shell.dock = {
      setIcon: (file) => void (done.dockIcon = file),
      show: async () => void (done.dockVisible = true),
      hide: () => void (done.dockVisible = false),
    };
  }

  return {
    shell,
    done,
    answers,
    vault,
    /** Settles with the exit code when the application ends. */
    ended,
    /** Raises an event of the application; true when its default action was held. */
    raise: {
      secondInstance: (args: string[]) => events.held((event) => events.raise('secondInstance', args, event)),
      activated: () => events.raise('activated'),
      windowFocused: () => events.raise('windowFocused'),
      addressOpened: (address: string) => events.held((event) => events.raise('addressOpened', address, event)),
      resumed: () => resumed.run(),
      keyringChanged: (change: KeyringChange) => keyringChanged.run(change),
    },
    get window() {
      // The newest window counts even when it is closed already. After a close, a test sees the
      // old window here until the application creates another.
      const window = windows.at(-1);
      if (!window) throw new Error('The application has opened no window yet.');
      return window;
    },
    get tray() {
      return trays.at(-1);
    },
    get updater() {
      return updaters.at(-1);
    },
    /** As the window's page asks on this channel. */
    ask(channel: string, ...args: unknown[]): Promise<unknown> {
      // Goes through `this` to find the current window, so it has to be called on the returned
      // object and not as a function taken out of it.
      return this.window.ask(channel, ...args);
    },
  };
}

/**
 * One queue for each kind of dialog, used up from the front. An entry is the answer itself or a
 * function that gives it, at once or later.
 */
interface Answers {
  openFile: Scripted<string | null>[];
  saveFile: Scripted<{ canceled: boolean; path?: string }>[];
  ask: Scripted<number>[];
}
type Scripted<Answer> = Answer | (() => Answer | Promise<Answer>);
/**
 * The plain answers of one kind, with the function forms taken out: for `openFile` that leaves a
 * string or null.
 */
type Value<Kind extends keyof Answers> = Exclude<Answers[Kind][number], (...args: never[]) => unknown>;

function listeners<Args extends unknown[]>() {
  const entries = new Set<{ run(...args: Args): unknown }>();
  return {
    add(run: (...args: Args) => unknown): Off {
      // Wrapped in an object of its own, so the same function added twice makes two entries, and
      // each returned Off removes just its own.
      const entry = { run };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    // Runs over a copy of the set: a listener added during a run waits for the next one, and one
    // removed meanwhile still runs this time. An error thrown by a listener keeps the later ones
    // from running.
    run: (...args: Args) => [...entries].forEach((entry) => entry.run(...args)),
  };
}

export type ScriptedWindow = ReturnType<typeof createScriptedWindow>;

function createScriptedWindow(
  options: WindowOptions,
  handlers: Map<string, Handler>,
  events: ReturnType<typeof createAppEvents>,
) {
  // Stands for the page's main frame. Requests carry this very object, and `isMainFrame` compares
  // by identity, so a lookalike doesn't pass.
  const frame: Sender = {};
  const closing = listeners<[Held]>();
  const navigating = listeners<[Held]>();
  const pushListeners = new Map<string, ReturnType<typeof listeners<any[]>>>();
  const state = { visible: true, focused: false, destroyed: false };
  const pushes: { channel: string; values: unknown[] }[] = [];
  const scripts: string[] = [];

  // Makes a request as the page does, with the arguments copied on the way in and the result on
  // the way back. An unknown channel, a failing handler and a failure in the copying all take the
  // same path to the error below.
  async function ask(channel: string, ...args: unknown[]): Promise<unknown> {
    try {
      const handler = handlers.get(channel);
      if (!handler) throw new Failure('unknown_request');
      return copy(await handler(frame, ...copy(args)));
    } catch (error) {
      // Worded like Electron's error for a failed invoke. The message carries only the code, so
      // the page side has to read it from there; the original error stays in `cause` for the test.
      throw new Error(`Error invoking remote method '${channel}': Error: ${codeOf(error)}`, { cause: error });
    }
  }

  const side: BridgeSide = {
    expose() {},
    ask,
    onPush(channel, listener) {
      // A channel's list comes into being with its first listener. A push to a channel without one
      // is recorded, but reaches nobody.
      if (!pushListeners.has(channel)) pushListeners.set(channel, listeners());
      return pushListeners.get(channel)!.add(listener);
    },
  };

  let page: Parameters<ShellWindow['load']>[0] | undefined;
  let clearings = 0;
  // An object and not a bare function, so that a test can replace `result` after the window
  // exists; `runScript` looks it up at each call and never runs the source itself.
  const script = { result: (_source: string): unknown => undefined };

  return {
    options,
    pushes,
    scripts,
    /** Its `result` answers what the application runs in the page. */
    script,
    get page() {
      return page;
    },
    get clearings() {
      return clearings;
    },
    /** `window.tavirn`, as the page has it. */
    tavirn: createTavirn(side),
    ask,
    get visible() {
      // Closing doesn't touch `state.visible`, so a destroyed window has to be ruled out here.
      return state.visible && !state.destroyed;
    },
    get focused() {
      return state.focused;
    },
    get destroyed() {
      return state.destroyed;
    },
    /** The user closes the window; false when the application held it. */
    close(): boolean {
      // The application's listeners come first, and when one holds the event the window stays as
      // it was. `destroyed` is set before `windowClosed`, so whatever that call sets off finds the
      // window gone already.
      if (events.held((event) => closing.run(event))) return false;
      state.destroyed = true;
      events.windowClosed();
      return true;
    },
    /** The page tries to leave; true when the application held it. */
    navigate: () => events.held((event) => navigating.run(event)),
    shellWindow: {
      get destroyed() {
        return state.destroyed;
      },
      minimized: false,
      load: async (next) => void (page = next),
      show: () => void (state.visible = true),
      // Hiding takes the focus too, and `focus` below takes effect only while the window is
      // visible, so a hidden window never counts as focused. Showing it again doesn't bring the
      // focus back.
      hide: () => void (state.visible = state.focused = false),
      focus: () => void (state.focused = state.visible),
      restore() {},
      onClose: closing.add,
      onNavigate: navigating.add,
      refusePopups() {},
      push(channel, ...values) {
        if (state.destroyed) throw new Error('The window is gone.');
        // Copied before it is recorded, so a value that fails in the codec leaves no trace in
        // `pushes`. The listeners get the recorded values themselves: one that changes them
        // changes the record.
        const values_ = copy(values);
        pushes.push({ channel, values: values_ });
        pushListeners.get(channel)?.run(...values_);
      },
      isMainFrame: (sender) => sender === frame,
      async runScript(source): Promise<unknown> {
        scripts.push(source);
        return script.result(source);
      },
      clearCookiesAndCache: async () => void clearings++,
    } satisfies ShellWindow as ShellWindow,
  };
}

export type ScriptedTray = ReturnType<typeof createScriptedTray>;

function createScriptedTray() {
  const clicks = listeners<[]>();
  const state = { tooltip: '', items: [] as (TrayItem | 'separator')[], destroyed: false };
  return {
    get tooltip() {
      return state.tooltip;
    },
    get labels() {
      return state.items.map((item) => (item === 'separator' ? '-' : item.label));
    },
    click: () => clicks.run(),
    choose(label: string): void {
      const item = state.items.find((entry) => entry !== 'separator' && entry.label === label);
      // A missing label, a separator and a disabled item all fail, as a user couldn't choose them
      // either. Of several items with one label only the first is looked at, even if it is
      // disabled and a later one isn't.
      if (!item || item === 'separator' || !item.enabled) throw new Error(`The tray offers no "${label}".`);
      item.chosen();
    },
    shellTray: {
      get destroyed() {
        return state.destroyed;
      },
      setTooltip: (text) => void (state.tooltip = text),
      setMenu: (items) => void (state.items = items),
      onClick: clicks.add,
      destroy: () => void (state.destroyed = true),
    } satisfies ShellTray as ShellTray,
  };
}

export type ScriptedUpdater = ReturnType<typeof createScriptedUpdater>;

function createScriptedUpdater() {
  const heard = listeners<[UpdaterEvent]>();
  const calls: ('check' | 'download' | 'install')[] = [];
  return {
    calls,
    raise: (event: UpdaterEvent) => heard.run(event),
    downloadByItself: true,
    installAtQuit: true,
    // The three requests are only recorded. Nothing follows from them until the test raises an
    // updater event.
    check: async () => void calls.push('check'),
    download: async () => void calls.push('download'),
    installAndReopen: () => void calls.push('install'),
    on: heard.add,
  } satisfies ShellUpdater & Record<string, unknown>;
}
