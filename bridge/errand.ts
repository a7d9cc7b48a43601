import type { TimerHandle, Timers } from '../app/lib/contracts/time.js';
import { tellFault } from './desktop/faults.js';

interface Dependencies {
  /** For the log. */
  name: string;
  /** Does all there is to do, unless it is stopped. What came in meanwhile is done by a further run. */
  run(isStopped: () => boolean): Promise<void>;
  timers: Timers;
  longestPause?: number;
}

export type Errand = ReturnType<typeof createErrand>;

/** Work that anybody may ask for at any time: it runs once at a time, and after a failure again until it succeeds. */
export function createErrand({ name, run, timers, longestPause = 60_000 }: Dependencies) {
  let asked = false;
  let stopped = false;
  let work: Promise<void> | undefined;
  let pause = 0;
  let retry: TimerHandle | undefined;

  async function perform(): Promise<void> {
    try {
      while (asked) {
        asked = false;
        await run(() => stopped);
        pause = 0;
      }
    } catch (error) {
      tellFault(name, error);
      pause = Math.min(longestPause, pause * 2 || 1000);
      retry = timers.setTimeout(() => {
        retry = undefined;
        ask();
      }, pause);
    }
    work = undefined;
  }

  function ask(): void {
    if (stopped) return;
    asked = true;
    if (!retry) work ??= perform();
  }

  return {
    ask,
    /** Without waiting for the end of a pause: what stood in the way may be gone. */
    hurry(): void {
      if (retry) timers.clearTimeout(retry);
      retry = undefined;
      ask();
    },
    /** Resolves when what can be done now is done. */
    idle: async () => void (await work),
    /** For good. */
    stop(): void {
      stopped = true;
      asked = false;
      if (retry) timers.clearTimeout(retry);
    },
  };
}
