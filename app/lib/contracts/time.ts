/** The clock as services receive it, so that a test can hold it. */
export interface Timers {
  setTimeout(run: () => void, milliseconds: number): TimerHandle;
  clearTimeout(timer: TimerHandle): void;
  setInterval(run: () => void, milliseconds: number): TimerHandle;
  clearInterval(timer: TimerHandle): void;
}

export interface TimerHandle {
  /** Lets the process end although this timer is pending. */
  unref?(): unknown;
}

export type Now = () => number;

/** For intervals: it goes on while the computer sleeps, and never back when its clock is set right. */
export function createSteadyClock(): Now {
  let lead = -Infinity;
  return () => {
    lead = Math.max(lead, Date.now() - performance.now());
    return performance.now() + lead;
  };
}

export const systemTimers: Timers = {
  setTimeout: (run, milliseconds) => setTimeout(run, milliseconds),
  clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout),
  setInterval: (run, milliseconds) => setInterval(run, milliseconds),
  clearInterval: (timer) => clearInterval(timer as NodeJS.Timeout),
};
