import type { Pace } from '../domain/sorted.js';

export type { Pace };

export function createPace(milliseconds = 15, afterRest: () => void = () => {}): Pace {
  let until = performance.now() + milliseconds;
  return {
    get due() {
      return performance.now() >= until;
    },
    async rest() {
      await new Promise((done) => setImmediate(done));
      afterRest();
      until = performance.now() + milliseconds;
    },
  };
}
