import type { LoginSession } from '../../contracts/account.js';
import { systemTimers, type TimerHandle, type Timers } from '../../contracts/time.js';
import { receptionRetryDelay } from '../../domain/reception/reception-state.js';

interface Dependencies {
  session: Pick<LoginSession, 'state' | 'checked' | 'ensure'>;
  /** Whether the service may be asked right now. */
  allowed(): boolean;
  /** A retry has found the login accepted. */
  accepted(): void;
  timers?: Pick<Timers, 'setTimeout' | 'clearTimeout'>;
}

/** From here on the periodic status asks as often. */
const usualPeriod = 30_000;

/** The network may come after the window: a login that couldn't be checked is soon checked again. */
export function createLoginRetries({ session, allowed, accepted, timers = systemTimers }: Dependencies) {
  let timer: TimerHandle | undefined;

  const unanswered = () => session.checked && !session.state.connected && !session.state.rejected;

  function wait(attempt: number): void {
    const delay = receptionRetryDelay(attempt);
    if (delay >= usualPeriod) return;
    const current = timers.setTimeout(() => void retry(), delay);
    current.unref?.();
    timer = current;

    async function retry() {
      if (allowed()) await session.ensure().then(accepted, () => {});
      if (timer === current) wait(attempt + 1);
    }
  }

  return {
    /** Begins anew with whatever is known of the account by now. */
    changed(): void {
      if (timer) timers.clearTimeout(timer);
      timer = undefined;
      if (unanswered()) wait(1);
    },
  };
}
