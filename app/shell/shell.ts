import type { KeyringChange } from '../lib/contracts/account.js';

/**
 * The one seam between the application and the desktop it runs on. The composition root receives a Shell as its
 * argument: the real one, or a scripted one that drives the whole application in a test.
 */
export interface Shell {
  app: ShellApp;
  createWindow(options: WindowOptions): ShellWindow;
  requests: {
    /** `undefined` arguments arrive as `undefined`; values are copied as structured clones. */
    answer(channel: string, handler: (sender: Sender, ...args: any[]) => unknown): void;
  };
  createTray(icon: TrayIcon): ShellTray;
  /** macOS only. */
  dock?: { setIcon(file: string): void; show(): Promise<void>; hide(): void };
  dialogs: Dialogs;
  clipboard: { writeText(text: string): void };
  notices: { supported(): boolean; show(notice: { title: string; body: string; clicked(): void }): void };
  /** In the user's browser. */
  openAddress(address: string): Promise<void>;
  vault: Vault;
  /** Linux only: there it is a program of its own, which may come later than the application. */
  keyring?: { changed(listener: (change: KeyringChange) => void): Off };
  power: { resumed(listener: () => void): Off };
  fetch: typeof globalThis.fetch;
  updater(kind: 'platform' | 'appimage'): ShellUpdater;
}

/** Removes exactly the listener it was returned for. */
export type Off = () => void;

/** Stops the default action; only a synchronous call counts. */
export interface Held {
  prevent(): void;
}

export interface ShellApp {
  readonly packaged: boolean;
  /** package.json, dist, build, bin/bridge, integrations. */
  readonly applicationFolder: string;
  /** Icons, the bridge, app-update.yml. */
  readonly resourcesFolder: string;
  readonly unpackedFolder: string;
  readonly executable: string;
  /** What a login item, a link or a relaunch runs to start this application, without any arguments of the user's. */
  readonly startCommand: readonly [string, ...string[]];
  /** The variable that, set to "1", makes the executable run a script instead of the application. */
  readonly scriptModeVariable: string;
  name: string;
  /** Set once, before anything reads it. */
  dataFolder: string;
  ready(): Promise<void>;
  /** One holder per data folder: any other start hands its arguments over, once the holder isn't about to end. */
  takeInstanceLock(): Promise<'taken' | 'handed-over' | 'unanswered'>;
  preferredLanguages(): string[];
  handlesScheme(scheme: string): boolean;
  /** There is nothing left to show a window on: the user's session has ended around the application. */
  readonly displayLost: boolean;
  /** These two everywhere but on Linux. */
  setOpenAtLogin(enabled: boolean): void;
  opensAtLogin(): boolean;
  /** From the other applications. */
  takeFocus(): void;
  /** Raises `quitRequest`; unless that is held, closes the windows, raises `quitting` and ends the process. */
  quit(): void;
  /** At once and without events. */
  exit(code: number): void;
  /** With the same arguments; everywhere but on macOS. */
  startAgainAfterExit(): void;
  on<Event extends keyof AppEvents>(event: Event, listener: AppEvents[Event]): Off;
}

export interface AppEvents {
  /** macOS; may come before `ready`. */
  addressOpened(address: string, event: Held): void;
  /** Held by who is ending: the later start then waits and takes its place, on whatever display that has. */
  secondInstance(args: string[], event: Held): void;
  activated(): void;
  quitRequest(event: Held): void;
  /** After a `quitRequest` that nobody held. */
  quitting(): void;
  /** With a listener the process lives on. */
  allWindowsClosed(): void;
  windowFocused(): void;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  title: string;
  /** macOS: the page draws the title bar, the system its buttons. */
  hiddenTitleBar?: { buttonsX: number; buttonsY: number };
  /** The colour of the window until its page is painted. */
  theme: 'system' | 'light' | 'dark';
  /** The built script of the window's bridge, run beside the page in a world of its own. */
  bridgeScript: string;
}

export interface ShellWindow {
  /** The window or its page is gone. */
  readonly destroyed: boolean;
  readonly minimized: boolean;
  load(page: { file: string } | { address: string }): Promise<void>;
  show(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  onClose(listener: (event: Held) => void): Off;
  onNavigate(listener: (event: Held) => void): Off;
  refusePopups(): void;
  /** Reaches hidden windows too. */
  push(channel: string, ...values: unknown[]): void;
  isMainFrame(sender: Sender): boolean;
  runScript(source: string): Promise<unknown>;
  clearCookiesAndCache(): Promise<void>;
}

/** Opaque identity of the frame that asks. */
export type Sender = object;

/** What the window's bridge script works with. */
export interface BridgeSide {
  expose(name: 'tavirn' | 'tavirnWindow', value: object): void;
  /** A failure arrives as "Error invoking remote method '" + channel + "': Error: " + code. */
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  onPush(channel: string, listener: (...values: any[]) => void): Off;
}

export interface TrayIcon {
  file?: string;
  fallbackPng: Uint8Array;
  /** macOS: drawn in the menu bar's own colour. */
  template: boolean;
  size?: number;
  fallbackTitle?: string;
}

export interface TrayItem {
  label: string;
  enabled: boolean;
  chosen(): void;
}

export interface ShellTray {
  readonly destroyed: boolean;
  setTooltip(text: string): void;
  setMenu(items: (TrayItem | 'separator')[]): void;
  onClick(listener: () => void): Off;
  destroy(): void;
}

/** Each is attached to the window. */
export interface Dialogs {
  openFile(window: ShellWindow, options: { title: string }): Promise<string | null>;
  saveFile(
    window: ShellWindow,
    options: { defaultPath: string; message?: string; filters?: { name: string; extensions: string[] }[] },
  ): Promise<{ canceled: boolean; path?: string }>;
  ask(
    window: ShellWindow,
    options: {
      title: string;
      message: string;
      detail: string;
      buttons: string[];
      defaultButton: number;
      cancelButton: number;
    },
  ): Promise<number>;
}

/** The operating system's secure storage. Opening may prompt the user, or hang. */
export interface Vault {
  /** Fails with "vault_key_missing" when the keyring is there and only has lost the key to the saved sign-in. */
  available(): Promise<boolean>;
  seal(text: string): Promise<Uint8Array>;
  open(sealed: Uint8Array): Promise<{ text: string; sealAgain: boolean }>;
}

export type UpdaterEvent =
  | { type: 'checking' }
  | { type: 'none' }
  | { type: 'downloaded' }
  | { type: 'available'; version: string; releaseNotes?: ReleaseNotes; releaseNotesEn?: ReleaseNotes }
  | { type: 'progress'; percent: number }
  | { type: 'error'; error: Error };

export type ReleaseNotes = string | { note?: string }[];

export interface ShellUpdater {
  downloadByItself: boolean;
  installAtQuit: boolean;
  check(): Promise<unknown>;
  download(): Promise<unknown>;
  /** Not silent; ends in `app.quit()`. */
  installAndReopen(): void;
  on(listener: (event: UpdaterEvent) => void): Off;
}
