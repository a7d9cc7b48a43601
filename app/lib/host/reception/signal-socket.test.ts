/*
 * Runs the push socket against a real TLS server with a WebSocket service on it, while the
 * socket's own timers wait for a clock that the tests advance. `connected` sets up both ends,
 * gathers what the socket tells in `events`, and counts the tickets it asks for. Network traffic
 * takes real time, so tests await or poll its effects before they move the clock on.
 */
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { heldClock } from '../../../../test/support/clock.js';
import { tlsServer } from '../../../../test/support/tls-server.js';
import { connectSignalSocket } from './signal-socket.js';

const minute = 60_000;

/** A service with push, and one desktop's socket to it on a clock that stands still. */
async function connected(change: (ticket: Record<string, unknown>) => void = () => {}) {
  const { server, certificate, origin } = await tlsServer();
  // Without automatic pongs, a test decides which pings are answered.
  const service = new WebSocketServer({ server, autoPong: false });
  const clock = heldClock();
  const controller = new AbortController();
  const events: unknown[] = [];
  let tickets = 0;
  const socket = connectSignalSocket({
    async ticket() {
      // An hour is the longest life that a ticket may have. `change` runs afterwards, so a test
      // can spoil a single field.
      const connectionExpiresAt = clock.now() / 1000 + 3600;
      const ticket = { signalPushVersion: 1, url: origin, token: `ticket-${++tickets}`, connectionExpiresAt };
      change(ticket);
      return ticket;
    },
    assertCurrent: () => {},
    signal: controller.signal,
    enabled: (open) => events.push(open),
    unsupported: () => events.push('unsupported'),
    hint: (source) => events.push(source),
    now: clock.now,
    timers: clock.timers,
    open: (address, options) => new WebSocket(address, { ...options, ca: certificate }),
  });
  onTestFinished(socket.stop);
  // Hears only of the next connection, so it must be called before that one arrives.
  const accepted = async () => (await once(service, 'connection')) as [WebSocket, IncomingMessage];
  return { service, clock, controller, events, socket, accepted, tickets: () => tickets };
}

test('it passes on what changed, and nothing else that is said', async () => {
  const { accepted, events, socket, clock } = await connected();
  const [service, { url, headers }] = await accepted();
  expect([url, headers.authorization]).toEqual(['/connect', 'Bearer ticket-1']);
  const hint = { v: 1, type: 'signals_changed', source: 'gmail' };
  const others = ['{', 'null', { ...hint, v: 2 }, { ...hint, source: 'x' }, { v: 1, type: 'dispatches_changed' }];
  for (const other of others) service.send(typeof other === 'string' ? other : JSON.stringify(other));
  // A binary frame is ignored even when its content is a valid hint.
  service.send(Buffer.from(JSON.stringify(hint)));
  service.send(JSON.stringify(hint));
  await expect.poll(() => events).toEqual([true, 'gmail']);

  await socket.stop();
  // Looks again after the stop. A second 'gmail' would come from the binary frame, and a `false`
  // would mean that a wanted stop was reported as a loss.
  expect(events).toEqual([true, 'gmail']);
  expect(clock.pending).toBe(0);
});

test('a lost, silent, flooding or old connection is replaced', async () => {
  const { accepted, clock, events, tickets } = await connected();
  // The second way sends 1025 bytes, one more than the socket accepts.
  const lose: ((service: WebSocket) => unknown)[] = [
    (service) => service.terminate(),
    (service) => service.send('x'.repeat(1025)),
    async (service) => {
      // It answers the first ping only.
      service.once('ping', () => service.pong());
      await clock.advance(minute);
      // The beat and the timer for the connection's age remain. The third, which waits for the
      // pong, is cancelled once the answer has come.
      await expect.poll(() => clock.pending).toBe(2);
      await clock.advance(minute);
      await clock.advance(20_000);
    },
    async (service) => {
      service.on('ping', () => service.pong());
      // An hour's ticket is given up a minute early, so the close falls at the end of the 59th
      // pass.
      for (let passed = 0; passed < 59; passed++) {
        await clock.advance(minute - 1);
        await expect.poll(() => clock.pending).toBe(2);
        await clock.advance(1);
        // The last pass may leave fewer than two, since the close cancels the connection's timers
        // and sets only the one for the retry.
        await expect.poll(() => clock.pending).toBeLessThanOrEqual(2);
      }
    },
  ];
  let connection = accepted();
  for (const [index, how] of lose.entries()) {
    const [service] = await connection;
    await expect.poll(() => events.at(-1)).toBe(true);
    await how(service);
    await expect.poll(() => events.at(-1)).toBe(false);
    expect(tickets()).toBe(index + 1);
    // Listens before the clock sets off the retry. One second is enough each time, because every
    // open connection has put the delay back.
    connection = accepted();
    await clock.advance(1000);
  }
  await connection;
});

// 3541 seconds off 3600 leave 59, just under the minute that a ticket must still last.
test.each<[string, (ticket: Record<string, unknown>) => void]>([
  ['a path', (ticket) => (ticket.url = `${String(ticket.url)}/`)],
  ['plain HTTP', (ticket) => (ticket.url = String(ticket.url).replace('https', 'http'))],
  ['too short a life', (ticket) => (ticket.connectionExpiresAt = Number(ticket.connectionExpiresAt) - 3541)],
  ['no token', (ticket) => delete ticket.token],
])('a ticket with %s is refused, and another one asked for later and later', async (_, change) => {
  const { clock, events, tickets } = await connected(change);
  await clock.settle();
  const counts: number[] = [];
  for (const seconds of [1, 2, 4, 8, 16, 32, 60, 60]) {
    await clock.advance(seconds * 1000 - 1);
    // Counted a millisecond before each retry is due, so the first count is still 1 and the eighth
    // 8.
    counts.push(tickets());
    await clock.advance(1);
  }
  expect(counts).toEqual([1, 2, 3, 4, 5, 6, 7, 8]);
  expect(events).toEqual([]);
});

test('another protocol is reported once', async () => {
  const { clock, events, tickets } = await connected((ticket) => (ticket.signalPushVersion = 2));
  // Far longer than the longest delay, so a retry would show up as a second ticket.
  await clock.advance(10 * minute);
  expect(events).toEqual(['unsupported']);
  expect(tickets()).toBe(1);
});
