/*
 * Drives the quit sequence with the real coordinator and lifecycle and checks the order of what
 * reaches the `happened` list. The fakes write their words there, so a missing, doubled or
 * misplaced step shows in one array comparison. The fake shell closes the loop: `askToQuit` asks
 * the sequence, and the sequence's own `app.quit` calls `askToQuit` again, which then passes.
 * Tests start a quit, a relaunch or an install, replace a dependency where a step has to fail or
 * wait, and let it all end with `settled`.
 */
import { expect, it, vi } from 'vitest';
import { createOperationCoordinator, desktopOperationPolicy } from './operation-coordinator.js';
import { createOperationLifecycle } from './operation-lifecycle.js';
import { createQuitSequence, type Dependencies } from './quit-sequence.js';

/** The sequence with the real coordinator and drain, in an application that notes what happens to it. */
function setUp(deps: Partial<Dependencies> = {}) {
  const happened: string[] = [];
  const note = (what: string) => () => void happened.push(what);
  // An object, so that a test can replace `stop` after `setUp`; the lifecycle below looks it up at
  // the moment of the call.
  const receiver = { stop: async () => note('receiver stopped')() };
  const account = { recovery: null as Promise<unknown> | null, cleanup: null as Promise<unknown> | null };
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const lifecycle = createOperationLifecycle({
    operations,
    authorization: { drain: async () => {} },
    background: { stop: async () => {} },
    receiver: { stop: () => receiver.stop() },
    writers: async () => {},
    // Reads `quit`, which is declared further down, so it must not be called before `setUp` has
    // got that far. Work may resume only when both flags are down.
    canResume: () => !quit.quitRequested && !quit.quitting,
    resume: note('work resumed'),
  });
  /** As the shell does: it ends unless the request is held. */
  const askToQuit = () => {
    let held = false;
    quit.onQuitRequest({ prevent: () => (held = true) });
    if (!held) happened.push('ended');
  };
  const quit = createQuitSequence({
    app: { quit: askToQuit, exit: (code) => happened.push(`exited with ${code}`) },
    startup: { settled: async () => {}, complete: () => true, finish: async () => {} },
    interrupt: () => {},
    displayLost: () => false,
    account,
    lifecycle,
    operations,
    scheduleRelaunch: async () => note('relaunch scheduled')(),
    closing: { socket: note('socket closed'), tray: note('tray removed') },
    stopUpdateChecks: note('update checks stopped'),
    receiverChanged: () => {},
    reportError: (code) => happened.push(`error shown: ${code}`),
    redrawTray: () => {},
    showWindow: note('window shown'),
    // Rejects in every test that does not replace it, which shows that the sequence swallows a
    // failing log instead of letting it stop a quit.
    log: async () => {
      throw new Error('disk_full');
    },
    logged: async () => {},
    ...deps,
  });
  // The first turn lets the `app.quit` that `relaunch` defers start the sequence, because `idle`
  // returns only the promise current at that moment. The last turn lets the quit or exit that
  // `leave` defers with `setImmediate` take place.
  const settled = async () => {
    await new Promise(setImmediate);
    await quit.idle();
    await new Promise(setImmediate);
  };
  return { happened, receiver, account, operations, lifecycle, quit, askToQuit, settled };
}

it('drains once, however often the user quits, and then lets the process end', async () => {
  const { happened, askToQuit, settled } = setUp();
  askToQuit();
  askToQuit();
  await settled();
  // Both requests by the user were held; 'ended' comes from the sequence's own `app.quit`, once
  // `quitting` is true.
  expect(happened).toEqual(['receiver stopped', 'socket closed', 'tray removed', 'ended']);
});

it('starts again after a relaunch', async () => {
  const { happened, quit, settled } = setUp();
  quit.relaunch();
  await settled();
  expect(happened).toEqual([
    'receiver stopped',
    'relaunch scheduled',
    'socket closed',
    'tray removed',
    'update checks stopped',
    'exited with 0',
  ]);
});

it('runs on as before when the drain fails', async () => {
  const { happened, receiver, operations, quit, askToQuit, settled } = setUp();
  const { stop } = receiver;
  receiver.stop = () => Promise.reject(new Error('receiver_stuck'));
  askToQuit();
  await settled();
  expect(happened).toEqual(['work resumed', 'error shown: receiver_stuck', 'window shown']);
  // The failed `prepare` returned no `reopen`, so open admission here is the lifecycle's own
  // doing. `quitRequested` has to fall before work resumes, since `canResume` refuses while it is
  // set.
  expect([quit.quitRequested, operations.admissionClosed]).toEqual([false, false]);

  receiver.stop = stop;
  askToQuit();
  await settled();
  expect(happened.at(-1)).toBe('ended');
});

it('shows nothing after a failed quit where there is no display', async () => {
  const { happened, receiver, askToQuit, settled } = setUp({ displayLost: () => true });
  receiver.stop = () => Promise.reject(new Error('receiver_stuck'));
  askToQuit();
  await settled();
  expect(happened).toEqual(['work resumed', 'error shown: receiver_stuck']);
});

it('opens admission again when the relaunch cannot be arranged', async () => {
  const { happened, operations, quit, settled } = setUp({
    scheduleRelaunch: () => Promise.reject(new Error('no_shell')),
  });
  // Here the drain succeeds and only the scheduling after it fails, so `stay` does get a `reopen`
  // and has to call it.
  quit.relaunch();
  await settled();
  expect(happened).toEqual(['receiver stopped', 'work resumed', 'error shown: no_shell', 'window shown']);
  expect([quit.relaunchRequested, operations.admissionClosed]).toEqual([false, false]);
});

it('goes on to the end when something cannot be closed', async () => {
  const { happened, askToQuit, settled } = setUp({
    closing: {
      // Throws synchronously; `leave` catches each step by itself, so the tray still gets its
      // turn.
      socket() {
        throw new Error('socket_stuck');
      },
      tray: () => happened.push('tray removed'),
    },
  });
  askToQuit();
  await settled();
  expect(happened).toEqual(['receiver stopped', 'tray removed', 'ended']);
});

it('leaves an update install alone, whose own quit then passes', async () => {
  let cleaned!: () => void;
  const { happened, account, quit, askToQuit, settled } = setUp();
  account.cleanup = new Promise<void>((resolve) => (cleaned = resolve));
  askToQuit();
  // The user's quit is still waiting for `cleanup`, so the install can drain first and set
  // `quitting`. When the cleanup ends, the quit finds that flag and returns without draining or
  // resuming anything. The next request is then let through.
  await quit.prepareInstall();
  cleaned();
  await settled();
  expect(happened).not.toContain('work resumed');
  askToQuit();
  expect(happened.at(-1)).toBe('ended');
});

it('is not undone by an update that could not install meanwhile', async () => {
  const { happened, quit, askToQuit, settled } = setUp({
    closing: { socket: () => quit.installFailed() },
  });
  askToQuit();
  // Gives the quit time to close admission, so the install is refused and leaves no
  // `reopenAfterInstall`. Both calls of `installFailed` then reach only `resumeWork`, which
  // `canResume` blocks.
  await new Promise(process.nextTick);
  await expect(quit.prepareInstall()).rejects.toThrow('connection_operation_in_progress');
  quit.installFailed();
  await settled();
  expect(happened).toEqual(['receiver stopped', 'ended']);
});

it('runs on after a failed install', async () => {
  const { happened, operations, quit } = setUp();
  await quit.prepareInstall();
  expect(quit.quitting).toBe(true);
  // Clears `quitting` before it reopens admission and resumes work, as `canResume` would refuse
  // otherwise.
  quit.installFailed();
  expect([quit.quitting, operations.admissionClosed, happened.at(-1)]).toEqual([false, false, 'work resumed']);
});

it('completes a start-up that it cut short before any work resumes', async () => {
  const interrupt = vi.fn();
  const { happened, receiver, quit, askToQuit, settled } = setUp({
    startup: {
      settled: () => Promise.reject(new Error('application_is_quitting')),
      complete: () => false,
      async finish() {
        // If this fails, `finish` rejects, `stay` does not resume work, and the last expectation
        // of the test reports it.
        expect(quit.quitRequested).toBe(false);
        await new Promise(setImmediate);
        happened.push('account loaded');
      },
    },
    interrupt,
  });
  receiver.stop = () => Promise.reject(new Error('receiver_stuck'));
  askToQuit();
  expect(interrupt).toHaveBeenCalledOnce();
  await settled();
  expect(happened.slice(0, 2)).toEqual(['account loaded', 'work resumed']);
});

it('waits for the account change that goes on, and then ends', async () => {
  const { happened, lifecycle, askToQuit, settled } = setUp();
  const change = lifecycle.reserve('account-connect');
  await change.prepare();
  askToQuit();
  // By now the quit waits in `released()`, because the account change has closed admission. The
  // single 'receiver stopped' is from the drain of that change, not of the quit.
  await new Promise(setImmediate);
  expect(happened).toEqual(['receiver stopped']);
  change();
  await settled();
  expect(happened.at(-1)).toBe('ended');
});
