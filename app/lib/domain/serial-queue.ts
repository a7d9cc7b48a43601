/** Runs tasks one after another; a failed one fails only for the caller who gave it. */
export interface SerialQueue {
  add<Result>(task: () => Promise<Result> | Result): Promise<Result>;
  /** Resolves when everything added so far has settled. Never fails. */
  idle(): Promise<void>;
}

export function createSerialQueue(): SerialQueue {
  let last: Promise<unknown> = Promise.resolve();
  return {
    add(task) {
      const result = last.then(task);
      last = result.catch(() => undefined);
      return result;
    },
    idle: async () => void (await last),
  };
}
