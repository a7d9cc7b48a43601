/** Lets this process end without warning just before one of its calls, of which the first has the number 1. */
export function endBeforeCall(fatal: number | undefined) {
  let calls = 0;
  return {
    get made() {
      return calls;
    },
    count(owner: any, ...names: string[]): void {
      for (const name of names) {
        const original = owner[name];
        owner[name] = function (this: unknown, ...values: unknown[]) {
          if (++calls === fatal) process.kill(process.pid, 'SIGKILL');
          return original.apply(this, values);
        };
      }
    },
  };
}
