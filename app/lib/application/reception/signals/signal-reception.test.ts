import { beforeEach, expect, test } from 'vitest';
import { heldClock } from '../../../../../test/support/clock.js';
import type { SignalCapabilities } from '../../../contracts/reception/signals.js';
import { createSignalReception, type PushCallbacks } from './signal-reception.js';

const second = 1000;
const minute = 60 * second;
const all = ['github', 'collaboration', 'gmail', 'share'];

let clock: ReturnType<typeof heldClock>;
let pulls: string[];
let reported: string[];
let sockets: (PushCallbacks & { open: boolean })[];
let closing: Promise<void>;
let service: { scope: string; push: boolean; down: boolean; failing: string[]; more: string[] };
let reception: ReturnType<typeof createSignalReception>;

beforeEach(() => {
  clock = heldClock();
  [pulls, reported, sockets, closing] = [[], [], [], Promise.resolve()];
  service = { scope: 'one', push: true, down: false, failing: [], more: [] };
  reception = createSignalReception({
    scope: () => service.scope,
    async capabilities() {
      if (service.down) throw new Error('server_http_503');
      return { push: service.push } as SignalCapabilities;
    },
    async receive(job, source) {
      pulls.push(source);
      await Promise.resolve();
      job.assertCurrent();
      if (service.failing.includes(source)) throw new Error('broken');
      return service.more.splice(service.more.indexOf(source), service.more.includes(source) ? 1 : 0).length > 0;
    },
    connect(callbacks) {
      const socket = { ...callbacks, open: true };
      sockets.push(socket);
      return {
        async stop() {
          await closing;
          socket.open = false;
        },
      };
    },
    report: (source) => void reported.push(source),
    now: clock.now,
    schedule: clock.timers.setTimeout,
    unschedule: clock.timers.clearTimeout,
  });
});

/** What was pulled while this time went by. */
async function during(milliseconds: number) {
  pulls = [];
  await clock.advance(milliseconds);
  return pulls;
}

async function begin() {
  reception.start();
  return during(0);
}

test('without push every source is asked each half minute, and again soon while it has more', async () => {
  service.push = false;
  service.more = ['gmail'];
  expect(await begin()).toEqual(all);
  expect(await during(249)).toEqual([]);
  expect(await during(1)).toEqual(['gmail']);
  expect(await during(30 * second - 251)).toEqual([]);
  expect(await during(1)).toEqual(all);
  expect(sockets).toEqual([]);
});

test('with push hints lead, and polling is the safety net', async () => {
  await begin();
  const [socket] = sockets;
  socket!.hint('gmail');
  expect(await during(minute - 1)).toEqual([]);
  expect(await during(1)).toEqual(all);

  socket!.enabled(true);
  expect(await during(0)).toEqual(all);
  for (const source of ['gmail', 'elsewhere', 'gmail']) socket!.hint(source);
  expect(await during(250)).toEqual(['gmail']);
  expect(await during(15 * minute - 251)).toEqual([]);
  expect(await during(1)).toEqual(all);

  socket!.enabled(false);
  expect(await during(minute - 1)).toEqual([]);
  expect(await during(1)).toEqual(all);

  socket!.unsupported();
  expect(socket!.open).toBe(true);
  await clock.settle();
  expect(socket!.open).toBe(false);
  // The next look at the service finds push again.
  expect(await during(30 * second)).toEqual(all);
  expect(sockets).toHaveLength(2);
});

test('a failing source waits longer each time, whatever hints say, until push comes back', async () => {
  service.failing = ['gmail'];
  await begin();
  const [socket] = sockets;
  const waits: number[] = [];
  for (let since = 0; waits.length < 5; since += second) {
    if ((await during(second)).includes('gmail')) {
      waits.push((since + second) / second);
      since = -second;
    }
  }
  expect(waits).toEqual([60, 120, 240, 300, 300]);
  expect(reported).toHaveLength(6);

  socket!.enabled(true);
  expect(await during(0)).toEqual(all);
  socket!.hint('gmail');
  service.failing = [];
  expect(await during(minute - 1)).toEqual([]);
  expect(await during(1)).toEqual(['gmail']);
});

test('an unreachable service counts against every source that was due', async () => {
  service.down = true;
  expect(await begin()).toEqual([]);
  expect(reported).toEqual(all);
  service.down = false;
  expect(await during(minute)).toEqual(all);
});

test('a new account begins anew, and nothing of the old one counts any more', async () => {
  await begin();
  const [old] = sockets;
  service.scope = 'two';
  let closed = () => {};
  closing = new Promise((done) => (closed = done));
  reception.refresh();
  expect(await during(0)).toEqual(all);
  expect(old!.signal.aborted).toBe(true);
  expect(() => old!.assertCurrent()).toThrow('selected_service_or_space_changed');
  old!.enabled(true);
  expect(await during(0)).toEqual([]);
  // Two sockets never live side by side.
  expect(sockets).toHaveLength(1);
  closed();
  await clock.settle();
  expect(sockets).toHaveLength(2);

  service.scope = '';
  reception.refresh();
  expect(await during(minute)).toEqual([]);
  expect(clock.pending).toBe(0);
});

test('a moment in which nothing could be received ends nothing', async () => {
  await begin();
  service.scope = '';
  await clock.advance(minute);
  service.scope = 'one';
  reception.refresh();
  expect(await during(0)).toEqual(all);
});

test('the Bridge takes over the push channel and gives it back', async () => {
  await begin();
  sockets[0]!.enabled(true);
  await clock.settle();
  await reception.reserveBridge();
  expect(sockets[0]!.open).toBe(false);
  reception.bridgeEvent('connected');
  expect(await during(0)).toEqual(all);
  reception.bridgeEvent('changed', 'gmail');
  expect(await during(250)).toEqual(['gmail']);
  expect(await during(14 * minute)).toEqual([]);
  reception.bridgeEvent('disconnected');
  expect(await during(minute - 1)).toEqual([]);
  expect(await during(1)).toEqual(all);
  expect(sockets).toHaveLength(1);

  reception.releaseBridge();
  await clock.settle();
  expect(sockets).toHaveLength(2);
  await reception.stop();
  expect(sockets[1]!.open).toBe(false);
  expect(clock.pending).toBe(0);
});
