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

const beat = 1000;

/** Work at whole seconds happens on one beat: to wake a process that rests costs more than most of it. */
class Interval implements TimerHandle {
  private timer!: ReturnType<typeof setTimeout>;
  private holds = true;

  constructor(
    private readonly run: () => void,
    private readonly milliseconds: number,
  ) {
    this.wait();
  }

  private wait() {
    const due = Date.now() + this.milliseconds;
    const delay = this.milliseconds % beat ? 0 : Math.round(due / beat) * beat - due;
    this.timer = setTimeout(() => {
      this.wait();
      this.run();
    }, this.milliseconds + delay);
    if (!this.holds) this.unref();
  }

  unref() {
    this.holds = false;
    // A browser's timers are numbers.
    (this.timer as Partial<NodeJS.Timeout>).unref?.();
  }

  stop() {
    clearTimeout(this.timer);
  }
}

export const systemTimers: Timers = {
  setTimeout: (run, milliseconds) => setTimeout(run, milliseconds),
  clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout),
  setInterval: (run, milliseconds) => new Interval(run, milliseconds),
  clearInterval: (timer) => (timer as Interval).stop(),
};
