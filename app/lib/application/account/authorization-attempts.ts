/*
 * Keeps at most one browser sign-in waiting, together with its abort controller and timer.
 * Beginning a new attempt ends one that still waits, but fails once the browser has come back. An
 * attempt ends through finish, directly or by cancel or timeout, which stops the timer, aborts the
 * signal and closes the listener.
 */
import { Failure } from '../../contracts/failure.js';
import type { TimerHandle, Timers } from '../../contracts/time.js';
import type { AuthorizationListener } from '../../host/account/authorization-listener.js';

export interface AuthorizationAttempt {
  readonly listener: AuthorizationListener;
  /** Aborted when the attempt ends. */
  readonly signal: AbortSignal;
  /** The browser came back. */
  processing: boolean;
  /** The account is being connected. */
  completing: boolean;
}

interface Dependencies {
  timers: Timers;
  timeout?: number;
  onTimeout: () => void;
}

/** Holds the one sign-in that waits for the browser. */
export function createAuthorizationAttempts({ timers, timeout = 600_000, onTimeout }: Dependencies) {
  let current: { attempt: AuthorizationAttempt; controller: AbortController; timer: TimerHandle } | undefined;

  const isCurrent = (attempt: AuthorizationAttempt) => attempt === current?.attempt;

  function finish(attempt: AuthorizationAttempt): void {
    // An attempt that was already ended or replaced is ignored, so a late finish can't end its
    // successor.
    if (!current || !isCurrent(attempt)) return;
    const { controller, timer } = current;
    // Cleared before the abort, whose handlers run at once: one that calls finish or cancel again
    // finds nothing to do.
    current = undefined;
    timers.clearTimeout(timer);
    controller.abort(new Failure('authorization_cancelled'));
    void attempt.listener.close();
  }

  function cancel(): void {
    if (current) finish(current.attempt);
  }

  function expire(attempt: AuthorizationAttempt) {
    // The timeout limits just the wait for the browser, not the work after it.
    if (attempt.processing || attempt.completing) return;
    finish(attempt);
    onTimeout();
  }

  return {
    get current(): AuthorizationAttempt | undefined {
      return current?.attempt;
    },
    isCurrent,
    finish,
    cancel,
    /** Takes the place of an attempt that still waits. */
    begin(listener: AuthorizationListener): AuthorizationAttempt {
      if (current?.attempt.processing || current?.attempt.completing) throw new Failure('authorization_finishing');
      cancel();
      const controller = new AbortController();
      const attempt = { listener, signal: controller.signal, processing: false, completing: false };
      const timer = timers.setTimeout(() => expire(attempt), timeout);
      // Lets the process exit while the timer is pending.
      timer.unref?.();
      current = { attempt, controller, timer };
      return attempt;
    },
  };
}
