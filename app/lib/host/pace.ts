import type { Pace } from '../domain/pace.js';

const resting: (() => void)[] = [];
let urgent = 0;
/** Long work that rests while something urgent goes on. */
let held: NodeJS.Timeout | undefined;

/** One after another: together, a few short pieces of work would hold the event loop for long. */
function wakeNext(): void {
  held = undefined;
  resting.shift()!();
  if (resting.length > 0) wakeSoon();
}

function wakeSoon(): void {
  if (urgent > 0) held = setTimeout(wakeNext, 100);
  else setImmediate(wakeNext);
}

const nextTurn = (): Promise<void> =>
  new Promise((done) => {
    if (resting.push(done) === 1) wakeSoon();
  });

/**
 * Somebody waits for a short answer, which takes many turns of the event loop: until it is there, or a second has
 * passed, long work takes only a slice now and then.
 */
export function hurry(): () => void {
  let waiting = true;
  urgent++;
  const timer = setTimeout(answered, 1000);
  function answered(): void {
    if (!waiting) return;
    waiting = false;
    clearTimeout(timer);
    if (--urgent > 0 || !held) return;
    clearTimeout(held);
    held = undefined;
    setImmediate(wakeNext);
  }
  return answered;
}

export function createPace(milliseconds = 15, afterRest: () => void = () => {}): Pace {
  let until = performance.now() + milliseconds;
  return {
    get due() {
      return performance.now() >= until;
    },
    async rest() {
      await nextTurn();
      afterRest();
      until = performance.now() + milliseconds;
    },
  };
}
