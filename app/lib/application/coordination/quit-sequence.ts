import type { Held, ShellApp } from '../../../shell/shell.js';
import type { AccountService } from '../../contracts/account.js';
import { codeOf } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { OperationCoordinator, OperationLifecycle } from '../../contracts/operations.js';

export interface Dependencies {
  app: Pick<ShellApp, 'quit' | 'exit'>;
  startup: {
    /** Settles when the initialization has ended or was cut short by the quit. */
    settled(): Promise<unknown>;
    complete(): boolean;
    /**
     * Runs what a quit made the initialization skip. Requests have to wait for it from this call on. Resolves at once
     * when nothing was skipped, rejects when the start-up has failed.
     */
    finish(): Promise<unknown>;
  };
  /** Ends what may take long: the keychain's prompt, the migration of a long history, waiting for the service. */
  interrupt(): void;
  account: Pick<AccountService, 'recovery' | 'cleanup'>;
  lifecycle: Pick<OperationLifecycle, 'prepare'> & { resumeWork(): void };
  operations: Pick<OperationCoordinator, 'admissionClosed' | 'released'>;
  scheduleRelaunch(): Promise<void>;
  /** What is closed between the drain and the end of the process, by name and in order. Nothing waits for them. */
  closing: Readonly<Record<string, () => void>>;
  /** Only before a relaunch. */
  stopUpdateChecks: () => void;
  receiverChanged(): void;
  /** Without a display there is nothing to show. */
  displayLost(): boolean;
  reportError(code: string): void;
  redrawTray(): void;
  showWindow(): void;
  log: Log;
  /** Resolves when the log is on disk. */
  logged(): Promise<unknown>;
}

/** Brings all work to a safe end before the process does. Also knows the update install, the other way to its end. */
export function createQuitSequence(deps: Dependencies) {
  const { app, startup, lifecycle } = deps;
  const note: Log = (...line) => deps.log(...line).catch(() => {});
  let quitRequested = false;
  let quitting = false;
  let relaunchRequested = false;
  let running: Promise<void> = Promise.resolve();
  let reopenAfterInstall: (() => void) | undefined;

  async function quit() {
    let reopen: (() => void) | undefined;
    try {
      await startup.settled().catch(() => {});
      await deps.account.recovery;
      await deps.account.cleanup;
      // An account change or an installation ends first. An update install quits by itself.
      while (deps.operations.admissionClosed && !quitting) await deps.operations.released();
      if (quitting) return;
      reopen = await lifecycle.prepare('quit');
      if (relaunchRequested) {
        await note('desktop', 'desktop_relaunch_requested');
        await deps.scheduleRelaunch();
      }
    } catch (error) {
      await stay(error, reopen);
      return;
    }
    await leave(relaunchRequested);
  }

  /** From here on there is no way back, so a failure is only noted. */
  async function leave(relaunching: boolean) {
    quitting = true;
    const steps = { ...deps.closing, ...(relaunching && { updateChecks: deps.stopUpdateChecks }) };
    for (const [step, close] of Object.entries(steps)) {
      try {
        close();
      } catch (error) {
        await note('desktop', 'desktop_quit_step_failed', { step, error: codeOf(error) });
      }
    }
    await deps.logged();
    setImmediate(() => (relaunching ? app.exit(0) : app.quit()));
  }

  /** `quitting` stays as it is: only an update install can have set it, and that goes on. */
  async function stay(error: unknown, reopen?: () => void) {
    quitRequested = false;
    relaunchRequested = false;
    const started = startup.finish().then(
      () => true,
      () => false,
    );
    reopen?.();
    if (await started) lifecycle.resumeWork();
    const code = codeOf(error);
    deps.reportError(code);
    void note('runtime', code, { error: code });
    deps.redrawTray();
    if (!deps.displayLost()) deps.showWindow();
  }

  return {
    get quitRequested() {
      return quitRequested;
    },
    get quitting() {
      return quitting;
    },
    get relaunchRequested() {
      return relaunchRequested;
    },
    /** Answers the shell's `quitRequest`. */
    onQuitRequest(event: Held) {
      if (quitting) return;
      event.prevent();
      if (quitRequested) return;
      quitRequested = true;
      deps.interrupt();
      deps.redrawTray();
      if (relaunchRequested) deps.receiverChanged();
      running = quit();
    },
    relaunch() {
      relaunchRequested = true;
      setImmediate(() => app.quit());
    },
    /** The drain before an update install, whose own quit then passes. */
    async prepareInstall() {
      reopenAfterInstall = await lifecycle.prepare('update');
      quitting = true;
    },
    installFailed() {
      if (reopenAfterInstall) {
        quitting = false;
        reopenAfterInstall();
        reopenAfterInstall = undefined;
        if (quitRequested) running = quit();
      }
      lifecycle.resumeWork();
    },
    /** Settles when the running sequence has ended, in a quit or in a failure. */
    idle: () => running,
  };
}
