/** Keeps long work from holding the event loop: whoever loops asks whether a rest is due. */
export interface Pace {
  readonly due: boolean;
  /** Lets everything else go on, then starts the next slice. */
  rest(): Promise<void>;
}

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
