/** Keeps long work from holding the event loop: whoever loops asks whether a rest is due. */
export interface Pace {
  readonly due: boolean;
  /** Lets everything else go on, then starts the next slice. */
  rest(): Promise<void>;
}

/** Does something with each, while everything else goes on. */
export async function inTurns<Item>(items: Iterable<Item>, pace: Pace, run: (item: Item) => void): Promise<void> {
  for (const item of items) {
    if (pace.due) await pace.rest();
    run(item);
  }
}
