import type { TimerHandle, Timers } from '../../app/lib/contracts/time.js';

interface Waiting {
  at: number;
  every?: number;
  run(): void;
}

/** A clock that stands still until the test moves it. */
export function heldClock(start = Date.UTC(2026, 0, 5, 9)) {
  let time = start;
  const waiting = new Map<TimerHandle, Waiting>();
  const add = (entry: Waiting) => {
    const handle: TimerHandle = { unref() {} };
    waiting.set(handle, entry);
    return handle;
  };
  const timers: Timers = {
    setTimeout: (run, after) => add({ at: time + after, run }),
    setInterval: (run, every) => add({ at: time + every, every, run }),
    clearTimeout: (timer) => void waiting.delete(timer),
    clearInterval: (timer) => void waiting.delete(timer),
  };
  /** Lets everything that is already due on the event loop happen. */
  const settle = async () => {
    for (let turn = 0; turn < 10; turn++) await new Promise((done) => setImmediate(done));
  };
  return {
    timers,
    now: () => time,
    settle,
    get pending() {
      return waiting.size;
    },
    /** Moves on, running what falls due in order, with the event loop's turns between. */
    async advance(milliseconds: number) {
      const until = time + milliseconds;
      for (;;) {
        const next = [...waiting].filter(([, entry]) => entry.at <= until).sort((a, b) => a[1].at - b[1].at)[0];
        if (!next) break;
        const [handle, entry] = next;
        time = Math.max(time, entry.at);
        if (entry.every === undefined) waiting.delete(handle);
        else entry.at += entry.every;
        entry.run();
        await settle();
      }
      time = until;
      await settle();
    },
  };
}
