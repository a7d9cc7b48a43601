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

export const systemTimers: Timers = {
  setTimeout: (run, milliseconds) => setTimeout(run, milliseconds),
  clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout),
  setInterval: (run, milliseconds) => setInterval(run, milliseconds),
  clearInterval: (timer) => clearInterval(timer as NodeJS.Timeout),
};
