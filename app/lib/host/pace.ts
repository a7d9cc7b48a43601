import type { Pace } from '../domain/pace.js';

const resting: (() => void)[] = [];

/** One after another: together, a few short pieces of work would hold the event loop for long. */
function wakeNext(): void {
  resting.shift()!();
  if (resting.length > 0) setImmediate(wakeNext);
}

const nextTurn = (): Promise<void> =>
  new Promise((done) => {
    if (resting.push(done) === 1) setImmediate(wakeNext);
  });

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
