/*
 * Composes the window, the tray, links, shares and diagnostics, and takes the application from the
 * instance lock to the quit. Start registers for opened addresses, takes the lock, waits until the
 * platform is ready, and then opens the window while the start-up is still running. Window,
 * start-up and quit refer to one another through functions, so these may be called only once
 * composing has finished. Changes reach the window through the forwarder, and its requests come
 * back through the gates set up in answer.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createChangeForwarder } from '../window-bridge/forwarder.js';
import { registerDesktopIpc, type RequestHandlers } from '../window-bridge/registry.js';
import { createQuitSequence } from '../lib/application/coordination/quit-sequence.js';
import { createAuthorizationReturn } from '../lib/application/desktop/authorization-return.js';
import { createDiagnosticsService } from '../lib/application/desktop/diagnostics.js';
import { createLogPages } from '../lib/application/desktop/log-pages.js';
import { createMainWindow } from '../lib/application/desktop/main-window.js';
import { createOutsideLinks } from '../lib/application/desktop/outside-links.js';
import { createShares } from '../lib/application/desktop/shares.js';
import { createTray, type Tray } from '../lib/application/desktop/tray.js';
import { createUpdates, type Updates } from '../lib/application/desktop/updates.js';
import { createWindowPresence } from '../lib/application/desktop/window-presence.js';
import { Failure } from '../lib/contracts/failure.js';
import type { ProfileView } from '../lib/contracts/profile.js';
import { createSteadyClock, systemTimers } from '../lib/contracts/time.js';
import { isAuthorizationReturn } from '../lib/domain/account/authorization-return.js';
import { resolveHelpURL } from '../lib/domain/product.js';
import { parseMacShare } from '../lib/domain/sources/share-link.js';
import { writeDiagnosticFile } from '../lib/host/application-files.js';
import { scheduleAppRelaunch } from '../lib/host/desktop/app-relaunch.js';
import { queryLogs } from '../lib/host/log-query.js';
import english from '../locales/en.json' with { type: 'json' };
import { translate } from '../locales/translation.js';
import type { Accounts } from './account.js';
import type { Coordination } from './coordination.js';
import { createDialogs } from './desktop/dialogs.js';
import { createStartUp } from './desktop/start-up.js';
import { startUpSteps } from './desktop/steps.js';
import { clearWindowSession } from './desktop/window-session.js';
import type { Ground } from './ground.js';
import type { OpenClaw } from './openclaw.js';
import type { Reception } from './reception.js';
import type { Runtimes } from './runtimes.js';
import type { Sources } from './sources.js';
import type { Storage } from './storage.js';

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  storage: Storage;
  reception: Reception;
  openclaw: OpenClaw;
  sources: Sources;
  runtimes: Runtimes;
  coordination: Coordination;
}

/**
 * Counted as string length, in UTF-16 units: a text of 65,536 is copied, one of 65,537 is refused.
 */
const longestCopy = 65_536;

/** The window, the tray, and the way from start to quit. */
export function composeDesktop(needs: Dependencies) {
  const { ground, accounts, storage, reception, openclaw, sources, runtimes, coordination } = needs;
  const { shell, app, platform, surroundings, metadata, build, places, operations, publish, log } = ground;
  const { account, session, preferences } = accounts;
  // The locale is read for each text, so a changed language holds from the next text on.
  const nativeText = (text: string) => translate(text, english, preferences.displayLocale());
  // Both are needed: a packaged application that isn't registered for the scheme wouldn't receive
  // the address from the browser.
  const canReturnFromBrowser = () => app.packaged && app.handlesScheme('tavirn');
  // Stays undefined until the start-up reaches prepareUpdates, so each use has to allow for its
  // absence.
  let updates: Updates | undefined;

  // What the user sees.
  const presence = createWindowPresence({
    dock: shell.dock,
    // mainWindow is declared further down. Calling this before composing has passed that
    // declaration would throw.
    currentWindow: () => mainWindow.current(),
    // Without a live tray icon, hiding the dock icon could leave the user no visible way back to
    // the window. Without a profile the onboarding counts as incomplete, and the icon stays.
    canHideDock: () => Boolean(ground.profile()?.onboardingComplete) && tray.live(),
    now: createSteadyClock(),
    schedule: systemTimers.setTimeout,
    cancel: systemTimers.clearTimeout,
  });
  // The bridge script is read synchronously while composing, so a missing file fails here, before
  // any window exists.
  const mainWindow = createMainWindow({
    shell,
    platform,
    presence,
    bridgeScript: readFileSync(join(app.applicationFolder, 'dist/bridge-script.js'), 'utf8'),
    appearance: () => ({ theme: preferences.snapshot().preferences.theme, locale: preferences.displayLocale() }),
    developmentURL: build.developmentURL,
    startupComplete: () => startUp.complete(),
    quitting: () => quit.quitting,
    log,
  });
  const tray: Tray = createTray({
    shell,
    platform,
    account,
    loginSession: session,
    receiver: reception.receiver,
    maintenanceActive: accounts.maintenanceActive,
    quitRequested: ground.quitRequested,
    nativeText,
    showWindow: mainWindow.show,
    log,
  });
  ground.subscribe(
    createChangeForwarder({
      // The forwarder is given null, not undefined, when there is no window.
      window: () => mainWindow.current() ?? null,
      scope: ground.changeScope,
      loginRevision: () => accounts.revision,
    }),
  );
  const logPages = createLogPages();
  const diagnostics = createDiagnosticsService({
    account,
    loginSession: session,
    logPages,
    storage: {
      // Folder and secrets are looked up for each query, so a secret added since the last one is
      // included.
      query: (query) => queryLogs(places.diagnosticRoot(), query, ground.secrets()),
      write: writeDiagnosticFile,
    },
    environment: { version: metadata.version, platform, architecture: surroundings.architecture },
    chooseFile: (options) => shell.dialogs.saveFile(mainWindow.current()!, options),
    displayLocale: preferences.displayLocale,
  });

  // Ways out to the browser and back in.
  const links = createOutsideLinks({
    shell: { app, openAddress: (address) => shell.openAddress(ground.platformAddress(address)) },
    account,
    underEnabledGitlab: sources.gitlab.underEnabled,
    developmentService: build.officialURL,
    developmentHelpOrigin: build.helpOrigin,
    displayLocale: preferences.displayLocale,
  });
  // On Linux the return from the browser can arrive as an argument of the launch itself, before
  // any window exists. It is noted as pending here, and windowOpened is called once there is a
  // window.
  const authorizationReturn = createAuthorizationReturn({
    app,
    platform,
    pending: platform === 'linux' && surroundings.args.some(isAuthorizationReturn),
    mainWindow,
    loginSession: session,
    quitRequested: ground.quitRequested,
    publish,
  });
  const shares = createShares({ parse: parseMacShare, handle: reception.handleShare, log });

  // From start to quit.
  const startUp = createStartUp({
    quitRequested: ground.quitRequested,
    // Reading the keychain takes precedence over the progress of the records. A percentage of 40
    // gives 'records:40', and 0 gives 'records:0', because only null means that no records are
    // being verified.
    stage() {
      if (accounts.startUp.readingKeychain()) return 'keychain';
      const percent = storage.percentVerified();
      return percent === null ? 'local' : `records:${percent}`;
    },
    failed: () => void log('desktop', 'desktop_startup_failed'),
    steps: startUpSteps({
      ground,
      accounts,
      storage,
      reception,
      openclaw,
      coordination,
      openTray: tray.open,
      // A step of the start-up, so quit, declared below, exists by the time this runs.
      prepareUpdates() {
        updates = createUpdates({
          shell,
          metadata,
          drain: quit.prepareInstall,
          onInstallFailure: quit.installFailed,
          changed: () => publish('updates.changed'),
          log,
        });
      },
      beginShares: shares.begin,
    }),
  });
  // The type is written out because quit and startUp refer to each other, and TypeScript can't
  // infer a type that depends on itself.
  const quit: ReturnType<typeof createQuitSequence> = createQuitSequence({
    app,
    startup: startUp,
    // Tells the parts to break off what they are doing. Closing the stores is a separate matter,
    // listed under closing.
    interrupt() {
      ground.interrupt();
      ground.environments.interrupt();
      accounts.interrupt();
      storage.interrupt();
    },
    account,
    lifecycle: coordination.lifecycle,
    operations,
    scheduleRelaunch: () => scheduleAppRelaunch(app, { platform, args: surroundings.args }),
    closing: {
      connectionChecks: runtimes.clearChecks,
      pluginSocket: openclaw.closeSocket,
      browserCheck: sources.reviews.endBrowserCheck,
      signIn: accounts.officialLogin.cancel,
      tray: tray.close,
      stores: storage.close,
    },
    // A quit can come before prepareUpdates has run, and then there is nothing to stop.
    stopUpdateChecks: () => updates?.dispose?.(),
    receiverChanged: () => publish('receiver.changed'),
    reportError: reception.receiver.reportError,
    displayLost: () => app.displayLost,
    redrawTray: tray.update,
    showWindow: mainWindow.show,
    log,
    logged: log.idle,
  });

  async function start() {
    // Registered before the first await, so that an address which arrives during the launch finds
    // a handler.
    app.on('addressOpened', (address, event) => {
      // Returns from a sign-in are tried first, then shares. An address that neither recognizes
      // leaves without prevent, so its default handling stays in place.
      if (isAuthorizationReturn(address)) authorizationReturn.openAuthorizationReturn();
      else if (!shares.opened(address)) return;
      event.prevent();
    });
    const place = await app.takeInstanceLock();
    // An instance without the lock goes no further: no window, no start-up. Exit code 0 says that
    // the launch was handed over to the running instance, 1 that the lock wasn't obtained for
    // another reason.
    if (place !== 'taken') return app.exit(place === 'handed-over' ? 0 : 1);
    app.on('secondInstance', (given, event) => {
      // While leaving, a second launch must not bring up the window again.
      if (ground.leaving()) {
        event.prevent();
        // An agent may work for an hour, and nobody could see a window here until then.
        if (app.displayLost) reception.receiver.bridge?.dismiss();
      } else if (platform === 'linux' && given.some(isAuthorizationReturn)) {
        // On Linux a return from the browser can come as the argument of a second launch, so it is
        // handled like an opened address.
        authorizationReturn.openAuthorizationReturn();
      } else mainWindow.show();
    });
    app.on('activated', mainWindow.show);
    app.on('quitRequest', quit.onQuitRequest);
    // Closing the last window starts no quit here; that goes through quitRequest.
    app.on('allWindowsClosed', () => {});
    await app.ready();
    // Only for the look of the window: what is wrong with them, the start finds out.
    await preferences.load().catch(() => {});
    // Not awaited, so the window opens at once and can ask for the stage while the steps run.
    startUp.start();
    mainWindow.open();
    // Has to follow the opening, because a pending return from the browser needs the window.
    authorizationReturn.windowOpened();
    if (platform === 'darwin' && surroundings.args.includes('--credential-reopen')) app.takeFocus();
  }

  return {
    // Getters, because the quit state changes after composing. Spreading or destructuring this
    // object would freeze the values of that moment.
    get quitRequested() {
      return quit.quitRequested;
    },
    get quitting() {
      return quit.quitting;
    },
    get canReturnFromBrowser() {
      return canReturnFromBrowser();
    },
    updateTray: tray.update,
    openURL: links.openURL,
    nativeText,
    showWindow: mainWindow.show,
    relaunch: quit.relaunch,
    // Does nothing until the updates have been prepared.
    checkForUpdates: () => updates?.checkInBackground?.(),
    listenToPlugins: openclaw.listenToPlugins,
    ...createDialogs({ shell, mainWindow, nativeText }),
    async clearWindowSession(owner: ProfileView | null) {
      // The log pages go first, so they are dropped even if clearing the window's session fails.
      logPages.clear();
      // This calls the imported function, not the method itself: a method's name isn't in scope in
      // its own body.
      await clearWindowSession(mainWindow.current(), owner, mainWindow.loadAgain);
    },
    status() {
      // Without a profile there is no service or space to register with, so registration takes
      // over the empty value.
      const profile = ground.profile();
      return {
        platform,
        helpURL: resolveHelpURL(!app.packaged, build.helpOrigin),
        version: metadata.version,
        quitting: quit.quitRequested,
        updateAvailable: updates?.available() ?? false,
        registration: profile && {
          binary: places.bridgeBinary(),
          socket: places.socketFile(),
          service: profile.baseURL,
          space: profile.spaceId,
        },
      };
    },
    requests: {
      startupStatus: startUp.stage,
      quit() {
        // Put off to a later turn of the event loop, so that the answer is returned before the
        // quit begins.
        setImmediate(() => app.quit());
        return { quitting: true };
      },
      copy(text) {
        if (typeof text !== 'string' || text.length > longestCopy) throw new Failure('invalid_clipboard_text');
        shell.clipboard.writeText(text);
        return { ok: true };
      },
      openURL: links.openURL,
      logs: diagnostics.read,
      exportLogs: diagnostics.export,
      async update(input) {
        // The window can ask before the start-up has got this far; it receives a failure that it
        // can show.
        if (!updates) throw new Failure('updates_not_ready');
        return updates.command(input);
      },
    } satisfies Partial<RequestHandlers>,
    /** Lets the window ask, behind the gates that hold for its requests. */
    answer(handlers: RequestHandlers) {
      registerDesktopIpc({
        requests: shell.requests,
        log,
        clean: ground.clean,
        gates: {
          // The gates are functions, since the registration happens once but the state has to be
          // judged at each request.
          window: () => mainWindow.current() ?? null,
          started: startUp.started,
          loginChecked: accounts.loginChecked,
          maintenance: accounts.maintenanceActive,
          storageFailed: () => storage.blocked,
          quitting: ground.leaving,
          admissionClosed: () => operations.admissionClosed,
          recoveringCredentials: () => account.recovery !== null,
          clearingAccount: () => account.clearing,
        },
        handlers,
      });
    },
    start,
    started: startUp.started,
  };
}

export type Desktop = ReturnType<typeof composeDesktop>;
