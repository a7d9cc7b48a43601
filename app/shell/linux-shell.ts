import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { desktopExec, userFolder } from '../lib/host/desktop/desktop-entry.js';
import { createLinuxDesktop } from './linux/desktop.js';
import { createAppEvents } from './platform/app-events.js';
import { createInstanceLock } from './platform/instance-lock.js';
import { preferredLanguages } from './platform/languages.js';
import { createOpenAddress } from './platform/open-address.js';
import { startAgainAfterExit } from './platform/relaunch.js';
import { createURLScheme } from './platform/url-scheme.js';
import { createVault } from './platform/vault.js';
import type { Shell, ShellApp, ShellUpdater } from './shell.js';

interface Dependencies {
  /** Where this build lies and how it is started. */
  place: Pick<
    ShellApp,
    | 'packaged'
    | 'applicationFolder'
    | 'resourcesFolder'
    | 'unpackedFolder'
    | 'executable'
    | 'startCommand'
    | 'scriptModeVariable'
  >;
  /** The application's reverse-domain identifier, which its desktop entries are named after. */
  identifier: string;
  /** The user's own arguments of this start. */
  args: readonly string[];
  /** "main.js" of the gjs helper, as a real file beside its modules. */
  helperFile?: string;
  /** Given what only the shell can do. */
  updater(kind: 'platform' | 'appimage', shell: { startAgainAfterExit(): void; quit(): void }): ShellUpdater;
  environment?: NodeJS.ProcessEnv;
  /** One line for the terminal when something of the desktop is missing. */
  report?: (line: string) => void;
  process?: Pick<NodeJS.Process, 'on' | 'off' | 'exit'>;
}

const quitAgainAfter = 5000;

/** The shell on Linux. Its helper program starts at once, beside the rest of the application. */
export function createLinuxShell(deps: Dependencies): Shell & { stop(): void } {
  const { place, identifier, environment = process.env, report = console.error, process: host = process } = deps;
  let name = 'Tavirn';
  let folder: string | undefined;
  let unavailable = false;
  let leaving: NodeJS.Timeout | undefined;
  const dataFolder = () => folder ?? join(userFolder('XDG_CONFIG_HOME', environment), name);

  const events = createAppEvents({
    windows: () => desktop.windows().map(({ close }) => ({ destroyed: false, close })),
    end(code) {
      stop();
      host.exit(code || Number(unavailable));
    },
  });
  const lock = createInstanceLock({
    dataFolder,
    args: process.argv.slice(1),
    secondInstance: (args) => events.held((event) => events.raise('secondInstance', args, event)),
  });
  const vault = createVault({ dataFolder, report });
  const icon = place.packaged
    ? join(place.resourcesFolder, 'icon.png')
    : join(place.applicationFolder, 'build/icon.png');
  const scheme = createURLScheme({
    scheme: 'tavirn',
    identifier,
    exec: desktopExec(place.startCommand, { sparing: true }),
    icon,
    environment,
  });
  const desktop = createLinuxDesktop({
    helperFile: deps.helperFile ?? join(place.applicationFolder, 'app/shell/linux/gjs/main.js'),
    settings: {
      id: identifier,
      name,
      icon,
      developing: !place.packaged,
      // Without it the window starts faster and takes about 90 MB less.
      hardwareAcceleration: environment.TAVIRN_HARDWARE_ACCELERATION === '1',
    },
    environment: withoutNewBus(environment),
    now: Date.now,
    dataFolder,
    held: (notify) => events.held(notify),
    windowFocused: () => events.raise('windowFocused'),
    windowClosed: () => events.windowClosed(),
    quitAsked: events.quit,
    unavailable() {
      unavailable = true;
      events.quit();
      // A quit can fail, and nobody is left to ask again.
      leaving ??= setInterval(events.quit, quitAgainAfter).unref();
    },
    report,
  });
  const again = () => startAgainAfterExit({ command: [...place.startCommand, ...deps.args] });
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
  for (const signal of signals) host.on(signal, events.quit);

  function stop(): void {
    clearInterval(leaving);
    for (const signal of signals) host.off(signal, events.quit);
    desktop.stop();
    vault.stop();
    lock.release();
  }

  const app: ShellApp = {
    ...place,
    get name() {
      return name;
    },
    set name(next) {
      name = next;
    },
    get dataFolder() {
      return dataFolder();
    },
    set dataFolder(next) {
      folder = next;
    },
    async ready() {
      if (place.packaged) scheme.register().catch(() => report("Links in the browser can't open Tavirn."));
    },
    get displayLost() {
      return unavailable;
    },
    async takeInstanceLock() {
      const outcome = await lock.take();
      if (outcome === 'unanswered')
        report("Tavirn is running already, but doesn't answer. End it, then start it again.");
      return outcome;
    },
    preferredLanguages: () => preferredLanguages(environment),
    handlesScheme: (asked) => scheme.handles(asked),
    // The preferences write their own entry for this system.
    setOpenAtLogin() {},
    opensAtLogin: () => false,
    takeFocus: () => desktop.windows().forEach(({ window }) => window.focus()),
    quit: events.quit,
    exit: events.exit,
    startAgainAfterExit: again,
    on: (event, listener) => events.on(event, listener),
  };

  return {
    ...desktop.pieces,
    app,
    openAddress: createOpenAddress({ environment }),
    vault,
    fetch: globalThis.fetch,
    updater: (kind) => deps.updater(kind, { startAgainAfterExit: again, quit: events.quit }),
    stop,
  };
}

/** GTK would start a bus of its own, which outlives us. */
function withoutNewBus(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: runtime } = environment;
  // An old terminal may still name the bus of a session that has ended.
  const [, path] = /^unix:path=([^,;]+)/.exec(address ?? '') ?? [];
  const leads = path === undefined ? Boolean(address) : existsSync(path);
  if (leads || (!address && runtime && existsSync(join(runtime, 'bus')))) return environment;
  return { ...environment, DBUS_SESSION_BUS_ADDRESS: 'disabled:' };
}
