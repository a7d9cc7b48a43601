import { randomBytes, randomInt } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { json, readJSON, type Answer } from '../../http.js';
import type { Store } from '../../store.js';
import type { Visit } from '../index.js';
import type { Apps, OpenPlatformApp } from './apps.js';
import { decodeFrame, encodeFrame } from './frames.js';

/** What an app is told, until it has said that it has it. */
export interface AppEvent {
  id: string;
  app: string;
  /** As the app gets it. */
  body: object;
}

/** Seconds, as the platform tells its event client. */
const pace = { PingInterval: 30, ReconnectCount: -1, ReconnectInterval: 1, ReconnectNonce: 0 };
const patience = 3000;
const mostPending = 1000;

/** The connections on which apps hear what happens. */
export function createEvents(store: Store, apps: Apps) {
  const pending = (store.data.appEvents ??= []);
  const tickets = new Map<string, OpenPlatformApp>();
  const sockets = new Map<WebSocket, string>();
  const waiting = new Map<string, NodeJS.Timeout>();
  const server = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024 });

  /** Each event goes to one of the app's connections, whichever. What isn't acknowledged comes again. */
  function deliver(event: AppEvent) {
    const open = [...sockets].filter(([, app]) => app === event.app).map(([socket]) => socket);
    if (!open.length || waiting.has(event.id) || !pending.includes(event)) return;
    const headers = { type: 'event', message_id: event.id, sum: '1', seq: '0' };
    const frame = { service: 1, method: 1, headers, payload: Buffer.from(JSON.stringify(event.body)) };
    open[randomInt(open.length)]!.send(encodeFrame(frame));
    const again = () => {
      waiting.delete(event.id);
      deliver(event);
    };
    waiting.set(event.id, setTimeout(again, patience).unref());
  }

  function hear(socket: WebSocket, message: Buffer) {
    const frame = decodeFrame(message);
    if (frame.headers.type === 'ping') {
      const payload = Buffer.from(JSON.stringify(pace));
      socket.send(encodeFrame({ ...frame, headers: { type: 'pong' }, payload }));
      return;
    }
    const event = pending.find(({ id }) => id === frame.headers.message_id);
    if (!event) return;
    const { code } = JSON.parse(frame.payload.toString()) as { code: number };
    // A refused one waits as long as one without an answer.
    if (code !== 200) return;
    pending.splice(pending.indexOf(event), 1);
    clearTimeout(waiting.get(event.id));
    waiting.delete(event.id);
    void store.save();
  }

  return {
    /** Where an app asks for its connection. */
    async endpoint({ request, url }: Visit): Promise<Answer | undefined> {
      if (request.method !== 'POST' || url.pathname !== '/callback/ws/endpoint') return undefined;
      const { AppID, AppSecret } = await readJSON(request);
      const app = apps.find(AppID, AppSecret);
      if (!app) return json(200, { code: 514, msg: 'app secret invalid', data: {} });
      const ticket = randomBytes(16).toString('hex');
      tickets.set(ticket, app);
      const address = `ws://${request.headers.host}/platforms/${url.host}/events?ticket=${ticket}`;
      return json(200, { code: 0, data: { URL: `${address}&device_id=1&service_id=1`, ClientConfig: pace } });
    },

    /** Each ticket opens one connection. */
    accept(request: IncomingMessage, socket: Duplex, head: Buffer) {
      const ticket = new URL(request.url ?? '', 'ws://localhost').searchParams.get('ticket') ?? '';
      const app = tickets.get(ticket);
      tickets.delete(ticket);
      if (!app) return void socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n');
      server.handleUpgrade(request, socket, head, (connection) => {
        sockets.set(connection, app.id);
        connection
          .on('error', () => {})
          .on('message', (message) => hear(connection, message as Buffer))
          .once('close', () => sockets.delete(connection));
        for (const event of [...pending]) if (event.app === app.id) deliver(event);
      });
    },

    /** Tells the app if it wants to hear of such events. */
    send(app: OpenPlatformApp, type: string, event: object) {
      if (!app.events.includes(type)) return;
      const id = randomBytes(16).toString('hex');
      const header = { event_id: id, event_type: type, app_id: app.id, tenant_key: app.tenant };
      const body = { schema: '2.0', header: { ...header, create_time: String(Date.now()) }, event };
      const sent = { id, app: app.id, body };
      pending.push(sent);
      // Of apps that nobody uses any more.
      if (pending.length > mostPending) pending.shift();
      deliver(sent);
    },

    /** Cuts every connection, as a failing network does. */
    disconnect() {
      for (const socket of sockets.keys()) socket.terminate();
    },
  };
}

export type Events = ReturnType<typeof createEvents>;
