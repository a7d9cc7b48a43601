/*
 * Starts, stops and restarts the Bridge, and holds the one state object that the helpers for
 * gates, attempts, runs and failures share. The user's start and the receiver's own starts from
 * tick and resume both end in start(), which lets a single attempt run at a time. stop() aborts
 * that attempt, waits for it and then drains the Bridge. After a failed attempt the recovery holds
 * the time of the next one, and a later call of tick() makes it.
 */
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { StartAnswer } from '../../../contracts/reception/receiving.js';
import { createReceiverHealth } from '../../../domain/reception/receiver-health.js';
import { createBridgeRuns } from './bridge-run.js';
import { createDeviceCheck } from './device-check.js';
import { createFailurePause } from './failure-pause.js';
import {
  freshHeard,
  freshState,
  isReconnecting,
  type ReceiverCore,
  type ReceiverDependencies,
} from './receiver-state.js';
import { reviewReceptionError, type ReviewTarget } from './review-reception.js';
import { createStartAttempts } from './start-attempt.js';
import { createGates } from './start-gates.js';
import { createStatusLines } from './status-lines.js';

/** They say nothing about receiving: the next tick tries again. */
const passing = ['connection_operation_in_progress', 'receiver_is_stopping', 'application_is_quitting'];

/**
 * In milliseconds. It must not be shorter than the longest pause that a recovery can plan, or tick
 * would take that pause for a changed clock and start at once.
 */
const longestRetryDelay = 61_000;

/** Decides when this computer receives feedback, and keeps the Bridge running that does it. */
export function createReceiverService(deps: ReceiverDependencies) {
  // These are taken once. Functions such as deps.searchPathKnown are looked up at each call, so
  // they can be exchanged on a living service, as the tests do.
  const { account, gate, loginSession, log } = deps;
  const state = freshState();
  const health = createReceiverHealth(deps.now);
  // The helpers work on this same state and call back into the functions below, which can be named
  // here because function declarations are hoisted.
  const core: ReceiverCore = { deps, state, health, changed, startLocalCollection, stop };
  const launch = createBridgeRuns(core, createStatusLines(core, createFailurePause(core)));
  const beginAttempt = createStartAttempts(core, createGates(core, launch));

  const reconnecting = () => isReconnecting(state, account.profile?.paused);

  function changed() {
    deps.updateTray();
    deps.notifyReceiverChanged();
  }

  // Does nothing while receiving is held, so a late call during a stop cannot restart the
  // collecting that drain is ending.
  function startLocalCollection() {
    const held = deps.maintenanceActive() || account.profile?.paused || state.stopping || state.failure;
    if (state.run && !held) deps.collections.start(state.capabilities);
  }

  // Apart from the wait for a failure to drain, nothing is awaited before `state.starting` is set,
  // so two calls in a row cannot begin two attempts.
  async function start(manual = true): Promise<StartAnswer> {
    if (deps.maintenanceActive()) return { running: false, maintenance: true };
    if (gate.quitting()) throw new Failure('application_is_quitting');
    if (state.stopping) throw new Failure('receiver_is_stopping');
    // A caller who joins gets the result of the start under way. A start by the user that joins
    // one of the receiver's own does not turn it into a manual one.
    if (state.starting) return state.starting;
    if (state.run && !state.failure) return { running: true };
    if (gate.busy() || account.clearing) throw new Failure('connection_operation_in_progress');
    // The checks run again from the top, because the account or the state may have changed during
    // the wait.
    if (state.failureDrain) {
      await state.failureDrain;
      return start(manual);
    }
    if (!account.profile) throw new Failure('service_not_connected');
    // Only the user's start drops the recovery and so counts attempts from one again. The
    // receiver's own start keeps it, which lets the pauses grow from 1000 to 2000 ms.
    if (manual) {
      deps.requireProfile();
      state.revision++;
      state.recovery = null;
    }
    const release = deps.reserveStart();
    const controller = new AbortController();
    state.startController = controller;
    // Cleared only after the checks above, so a start that is refused leaves the earlier failure
    // in view.
    state.failure = null;
    state.stoppedByUser = false;
    state.established = false;
    health.reset();
    const attempt = beginAttempt(manual, controller.signal);
    // Whoever asks while the first steps run must find the start.
    state.starting = Promise.resolve()
      .then(attempt)
      .finally(() => {
        // Runs after success, failure and cancellation alike. The fields are cleared before
        // changed(), so whoever is notified already finds the start ended.
        state.starting = null;
        state.startController = null;
        release();
        changed();
      });
    changed();
    return state.starting;
  }

  /** Nobody waits for these starts, so the window has to learn how they failed. */
  async function startByItself() {
    // Awaited only when there is a promise: otherwise start() is reached within the same call, and
    // the caller of tick sees `starting` right away.
    const searchPathKnown = deps.searchPathKnown(state.recovery !== null);
    if (searchPathKnown) {
      // A start under way would keep the user from changing their agents.
      state.startAhead = true;
      changed();
      await searchPathKnown;
      state.startAhead = false;
      changed();
      // The user may have paused, or the login may have been lost, during the wait. start() does
      // not ask about either among its checks.
      if (!mayStartByItself()) return;
    }
    try {
      await start(false);
    } catch (error) {
      const code = codeOf(error);
      // Leaves runtimeError untouched, since any text there would keep tick from trying again.
      if (passing.includes(code)) return;
      state.runtimeError = code;
      deps.notifyReceiverChanged();
      throw error;
    }
  }

  async function drain() {
    const drainBridge = async () => {
      // A start under way may still launch a Bridge, so `state.run` is read only after it has
      // ended. Its own error belongs to whoever called start.
      await state.starting?.catch(() => {});
      await state.run?.handle.drain(deps.updateTray);
    };
    // Waits for all three parts even if one fails; the first rejection is passed on afterwards.
    const results = await Promise.allSettled([drainBridge(), deps.notifications.stop(), deps.collections.stop()]);
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
  }

  // With `remember` the stop is the user's choice: it clears the failure, pauses the profile and
  // reports the pause to the service. Without it the receiver may start again by itself.
  async function stop(remember = true): Promise<void> {
    const owner = account.profile;
    state.revision++;
    state.recovery = null;
    state.startController?.abort();
    if (remember) {
      state.failure = null;
      state.stoppedByUser = true;
      if (owner) await deps.updateProfile((profile) => ({ ...profile, paused: true }));
    }
    // Stops that overlap share one drain.
    state.stopping ??= Promise.resolve()
      .then(drain)
      .finally(() => {
        state.stopping = null;
        deps.updateTray();
      });
    await state.stopping;
    // Another account may have taken over during the drain, and its device must not be paused for
    // the old one.
    if (!remember || !owner || !loginSession.isCurrent(owner)) return;
    try {
      await deps.pauseDevice(state.capabilities, owner);
    } catch (error) {
      loginSession.reject(error, owner);
      void log('runtime', '本机接收已停止，设备状态待同步', { level: 'warn', error: 'device_state_sync_failed' });
    }
  }

  // Restarts only a Bridge that is trying to reconnect. The conditions are checked again after the
  // stop: if the user pauses meanwhile, or the account changes, the receiver stays off.
  async function reconnectReceiver(): Promise<StartAnswer> {
    const owner = deps.requireProfile();
    const { epoch } = account;
    const held = () => gate.busy() || gate.quitting() || Boolean(account.profile?.paused);
    if (!state.run || !reconnecting() || state.failure || state.stopping || held()) return { canceled: true };
    await stop(false);
    if (account.epoch !== epoch || !loginSession.isCurrent(owner) || held()) return { canceled: true };
    return start(false);
  }

  /** Without a network nobody can say yet whether the login holds: the first tick after its confirmation starts. */
  function mayStartByItself() {
    const { profile } = account;
    const wanted = Boolean(profile?.onboardingComplete) && !profile?.paused;
    return wanted && loginSession.state.connected && !account.error && !deps.maintenanceActive();
  }

  function tick(): void {
    const idle = !state.run && !state.startAhead && !state.starting && !state.stopping && !state.failureDrain;
    // Without a recovery this is 0 minus the present time, which is negative and holds nothing
    // back.
    const wait = (state.recovery?.nextRetryAt ?? 0) - deps.now();
    // A longer wait means that the clock was set back: it may be hours ahead until the network is there.
    const held = state.failure || state.runtimeError || (wait > 0 && wait <= longestRetryDelay);
    if (!idle || held || !mayStartByItself()) return;
    if (gate.quitting() || gate.busy() || gate.callbacksBusy()) return;
    // The error is already in the state where it matters; the empty catch only prevents an
    // unhandled rejection.
    void startByItself().catch(() => {});
  }

  // Unlike tick, this does not look at an earlier error or at the planned time of the next
  // attempt.
  function resume(): void {
    if (!mayStartByItself()) return;
    void startByItself().catch((error: unknown) => void log('runtime', codeOf(error), { error: codeOf(error) }));
  }

  // The code also holds tick back, so the receiver does not start by itself while it stands.
  function reportError(code: string): void {
    state.runtimeError = code;
    deps.notifyReceiverChanged();
  }

  /** After a login, or with `clear` once the account is gone. */
  function resetLogin(clear = false): void {
    state.failure = null;
    state.established = false;
    state.stoppedByUser = false;
    state.heard.pushHealth = {};
    // A new login settles only this error; others stay and still need a start by the user.
    if (clear || state.runtimeError === 'login_required') state.runtimeError = '';
    // What follows belongs to the account that is gone. `heard` is replaced as a whole, so a
    // reference to the old object must not be kept.
    if (!clear) return;
    state.capabilities = null;
    state.recovery = null;
    state.heard = freshHeard();
  }

  // State is exposed through getters because it changes during the life of the service; a plain
  // property would keep its first value.
  return {
    /** The running Bridge. */
    get bridge() {
      return state.run?.handle ?? null;
    },
    get bridgeBusy() {
      return state.heard.busy;
    },
    get routes() {
      return state.run?.routes ?? null;
    },
    get starting() {
      return state.starting;
    },
    // Turns false as soon as the user pauses, even while the wait for the search path is still
    // going on.
    get startAhead() {
      return state.startAhead && mayStartByItself();
    },
    get startupRecovery() {
      return state.recovery;
    },
    get receiverStartRevision() {
      return state.revision;
    },
    get receivingFailure() {
      return state.failure;
    },
    get receiverStopping() {
      return state.stopping;
    },
    get stopping() {
      return state.stopping !== null;
    },
    get runtimeError() {
      return state.runtimeError;
    },
    get reconnecting() {
      return reconnecting();
    },
    get deviceCapabilities() {
      return state.capabilities;
    },
    get pushEnabled() {
      return state.pushEnabled;
    },
    get pushState() {
      return state.heard.pushState;
    },
    get pushHealth() {
      return state.heard.pushHealth;
    },
    get receivedEnabled() {
      return state.receivedEnabled;
    },
    get receiveEstablished() {
      return state.established;
    },
    get stoppedByUser() {
      return state.stoppedByUser;
    },
    /** Ends once the Bridge that is being launched has read its configuration. */
    get launching() {
      return state.launching;
    },
    health: health.snapshot,
    start,
    stop,
    reconnectReceiver,
    resume,
    tick,
    checkDevice: createDeviceCheck(core, reportError),
    startLocalCollection,
    reviewReceptionError: (target: ReviewTarget) => reviewReceptionError(target, state, account.profile),
    reportError,
    resetLogin,
    clearCapabilities: () => void (state.capabilities = null),
  };
}

export type Receiver = ReturnType<typeof createReceiverService>;
