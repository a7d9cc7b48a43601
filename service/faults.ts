export interface Held {
  /** Resolves when a call waits for its answer. */
  readonly reached: Promise<void>;
  /** Lets this call and all later ones have their answers. */
  release(): void;
}

/** What a real network and service do at their worst, on demand. */
export type Fault =
  /** The call takes effect, and the connection breaks before the answer. */
  | { drop: true }
  /** The call never takes effect. */
  | { status: number; body: string }
  /** It doesn't either, and gets the answer of the last such call again. */
  | { repeat: true };

interface Planned {
  path: string;
  fault: Fault;
  times: number;
}

/** A path is "/api/v1/account", or with its method "GET /api/v1/account". In it ":id" stands for any id. */
function matches(path: string, call: string): boolean {
  const general = path.includes(':id') ? call.replace(/\/[0-9a-f]{32,}(?=\/|$)/g, '/:id') : call;
  return path === general || path === general.slice(general.indexOf(' ') + 1);
}

export function createFaults() {
  const holds = new Map<Held, { path: string; reach(): void; released: Promise<void> }>();
  const planned: Planned[] = [];

  function hold(path: string): Held {
    let reach = () => {};
    let open = () => {};
    const reached = new Promise<void>((done) => (reach = done));
    const released = new Promise<void>((done) => (open = done));
    const held: Held = {
      reached,
      release() {
        holds.delete(held);
        open();
      },
    };
    holds.set(held, { path, reach, released });
    return held;
  }

  function releaseAll() {
    for (const held of [...holds.keys()]) held.release();
    planned.length = 0;
  }

  function take(call: string): Fault | undefined {
    const next = planned.find(({ path }) => matches(path, call));
    if (next && --next.times <= 0) planned.splice(planned.indexOf(next), 1);
    return next?.fault;
  }

  async function whileHeld(call: string) {
    for (const entry of [...holds.values()].filter(({ path }) => matches(path, call))) {
      entry.reach();
      await entry.released;
    }
  }

  const plan = (path: string, fault: Fault, times: number) => void planned.push({ path, fault, times });

  return { hold, releaseAll, plan, take, whileHeld };
}

export type Faults = ReturnType<typeof createFaults>;
