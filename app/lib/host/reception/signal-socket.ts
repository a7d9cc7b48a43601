/*
 * Keeps one WebSocket to a push service open and replaces it after each loss. `start` fetches a
 * ticket, `checked` tests it, `connect` opens the socket, and its close leads through `retry` back
 * to `start`. All timers go through `after` into `running`, so that a close or a stop can cancel
 * them together. Once the caller's signal or `stop` has aborted, no step begins another round.
 */
import { WebSocket, type ClientOptions } from 'ws';
import { Failure } from '../../contracts/failure.js';
import { isSignalSource, type ReceptionJob } from '../../contracts/reception/signals.js';
import { systemTimers, type Now, type TimerHandle, type Timers } from '../../contracts/time.js';
import { parseJSON } from '../../domain/json.js';
import { agentFor } from '../../infrastructure/network.js';

interface Dependencies extends ReceptionJob {
  /** Asks the service for a new one. */
  ticket(signal: AbortSignal): Promise<unknown>;
  enabled(connected: boolean): void;
  unsupported(): void;
  hint(source: unknown): void;
  now?: Now;
  timers?: Timers;
  open?: (address: string, options: ClientOptions) => WebSocket;
}

const second = 1000;
const minute = 60 * second;

/** This desktop's own push channel. It reconnects for ever, and tells only of open connections and of hints. */
export function connectSignalSocket(deps: Dependencies): { stop(): Promise<void> } {
  const { now = Date.now, timers = systemTimers } = deps;
  const { open = (address, options) => new WebSocket(address, options) } = deps;
  const controller = new AbortController();
  const signal = AbortSignal.any([deps.signal, controller.signal]);
  const running = new Set<TimerHandle>();
  let socket: WebSocket | undefined;
  let closed: Promise<void> = Promise.resolve();
  let delay = second;

  function after(milliseconds: number, run: () => void): TimerHandle {
    const timer = timers.setTimeout(() => {
      running.delete(timer);
      run();
    }, milliseconds);
    // A waiting timer alone shouldn't keep the process alive.
    timer.unref?.();
    running.add(timer);
    return timer;
  }

  function cancel(timer: TimerHandle) {
    timers.clearTimeout(timer);
    running.delete(timer);
  }

  const cancelAll = () => [...running].forEach(cancel);

  async function start() {
    try {
      const ticket = ((await deps.ticket(signal)) ?? {}) as Record<string, unknown>;
      deps.assertCurrent();
      if (signal.aborted) return;
      // Ends the cycle for good, unlike a failed request or a refused ticket, which both lead to
      // `retry`.
      if (ticket.signalPushVersion !== 1) return deps.unsupported();
      connect(checked(ticket, now()));
    } catch {
      retry();
    }
  }

  function retry() {
    if (signal.aborted) return;
    after(delay, () => void start());
    // The waits are 1, 2, 4, 8, 16 and 32 seconds, then 60 each time, as 64 is over the limit.
    // Only an opened connection puts them back to one second.
    delay = Math.min(minute, delay * 2);
  }

  function connect({ address, token, life }: Checked) {
    // A message over 1024 bytes makes `ws` fail the connection, which then counts as any other
    // loss.
    const connection = open(address, {
      headers: { authorization: `Bearer ${token}` },
      agent: agentFor(address),
      followRedirects: false,
      handshakeTimeout: 10 * second,
      maxPayload: 1024,
    });
    socket = connection;
    let pong: TimerHandle | undefined;

    function beat() {
      if (connection.readyState === WebSocket.OPEN) {
        connection.ping();
        // Shorter than the minute between beats, so one pong timer is settled before the next is
        // set.
        pong = after(20 * second, () => connection.terminate());
      }
      after(minute, beat);
    }

    // Every error is followed by the close.
    connection.on('error', () => {});
    connection.on('open', () => {
      if (signal.aborted) return connection.terminate();
      deps.enabled(true);
      delay = second;
      after(minute, beat);
      // Gives up the connection a minute before the service would. A life of one hour closes it
      // after 59 minutes, a life of one minute at once.
      after(life - minute, () => connection.close());
    });
    connection.on('pong', () => pong && cancel(pong));
    connection.on('message', (data: Buffer, binary) => {
      const source = binary || signal.aborted ? undefined : changedSource(data.toString());
      if (source) deps.hint(source);
    });
    closed = new Promise((done) => {
      connection.on('close', () => {
        socket = undefined;
        // Has to come before `retry`, whose timer it would otherwise cancel.
        cancelAll();
        done();
        if (signal.aborted) return;
        // Also told after a failed handshake, with no `true` before it.
        deps.enabled(false);
        retry();
      });
    });
  }

  void start();
  return {
    async stop() {
      // Comes before `terminate`, so that the close handler sees the abort and neither reports a
      // loss nor retries. A ticket still on its way isn't waited for.
      controller.abort();
      cancelAll();
      socket?.terminate();
      await closed;
    },
  };
}

interface Checked {
  address: string;
  token: string;
  /** Milliseconds until the service ends the connection. */
  life: number;
}

/** The token goes to nothing but a bare https origin. */
function checked({ url, token, connectionExpiresAt }: Record<string, unknown>, now: number): Checked {
  const life = typeof connectionExpiresAt === 'number' ? connectionExpiresAt * 1000 - now : NaN;
  const origin = typeof url === 'string' && URL.canParse(url) ? new URL(url) : undefined;
  // The comparison with `url` refuses a path, even a lone trailing slash.
  const valid = origin?.protocol === 'https:' && origin.origin === url && typeof token === 'string' && token !== '';
  // Written as a negation so that NaN, which fails both comparisons, is refused too.
  if (!valid || !(life >= minute && life <= 60 * minute)) throw new Failure('invalid_push_ticket');
  return { address: `wss://${origin.host}/connect`, token, life };
}

function changedSource(text: string): string | undefined {
  const { v, type, source } = parseJSON(text) ?? {};
  return v === 1 && type === 'signals_changed' && isSignalSource(source) ? source : undefined;
}
