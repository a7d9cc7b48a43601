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

/** Does something with each, so many at a time. After a failure nothing more is begun. */
export async function inLanes<Item>(
  count: number,
  items: Iterable<Item>,
  run: (item: Item) => Promise<void>,
): Promise<void> {
  // All lanes take from this one, and a failure in any of them ends it.
  const rest = (function* () {
    yield* items;
  })();
  const lane = async () => {
    for (const item of rest) await run(item);
  };
  await Promise.all(Array.from({ length: count }, lane));
}
