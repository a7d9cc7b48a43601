export interface JoinedRead<Answer> {
  /** Joins the read that runs for this account, or starts one. `again` asks it for one more pass. */
  request(again?: boolean): Promise<Answer>;
  /** Whether a read for this account runs. */
  readonly inFlight: boolean;
  reset(): void;
}

interface Deps<Answer> {
  generation(): number;
  /** One pass. `current()` turns false once the account changed: then nothing may be written any more. */
  pass(current: () => boolean): Promise<Answer>;
  /** Shows that it runs; never called for an account that is gone. */
  running?(runs: boolean): void;
}

interface Flight<Answer> {
  generation: number;
  again: boolean;
  answer: Promise<Answer>;
}

/** At most one read at a time, however many ask. */
export function createJoinedRead<Answer>({ generation, pass, running }: Deps<Answer>): JoinedRead<Answer> {
  let flight: Flight<Answer> | undefined;

  async function fly(own: Flight<Answer>, current: () => boolean): Promise<Answer> {
    for (;;) {
      own.again = false;
      try {
        const answer = await pass(current);
        if (!own.again || !current()) return answer;
      } catch (error) {
        if (!own.again || !current()) throw error;
      }
    }
  }

  function start(): Promise<Answer> {
    const own = { generation: generation(), again: false } as Flight<Answer>;
    const current = () => own.generation === generation();
    flight = own;
    running?.(true);
    own.answer = fly(own, current).finally(() => {
      if (flight === own) flight = undefined;
      if (current()) running?.(false);
    });
    return own.answer;
  }

  return {
    get inFlight() {
      return flight?.generation === generation();
    },
    request(again = false) {
      if (flight?.generation !== generation()) return start();
      flight.again ||= again;
      return flight.answer;
    },
    reset() {
      flight = undefined;
    },
  };
}
