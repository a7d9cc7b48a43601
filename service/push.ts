import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import type { SignalSource } from '../app/lib/contracts/bridge.js';
import { check, type Routes } from './http.js';
import type { Account } from './store.js';

export type Hint =
  { type: 'signals_changed'; source: SignalSource } | { type: 'dispatches_changed' | 'reviews_changed' };

interface Ticket {
  account: string;
  device: string;
  /** Unix milliseconds. */
  expiresAt: number;
}

const ticketLife = 60_000;
const connectionLife = 50 * 60_000;

/** Tells computers what changed, so that they needn't ask all the time. */
export function createPush() {
  const tickets = new Map<string, Ticket>();
  const sockets = new Map<WebSocket, Ticket>();
  const server = new WebSocketServer({ noServer: true, maxPayload: 1024 });

  const routes: Routes = {
    'POST /api/v1/push-ticket'({ account, device, origin, data: { signalPushVersion } }) {
      check(signalPushVersion === 1, 'unsupported_push_version');
      check(device, 'device_required');
      const now = Date.now();
      for (const [token, { expiresAt }] of tickets) if (expiresAt < now) tickets.delete(token);
      const token = randomBytes(24).toString('base64url');
      tickets.set(token, { account: account.user.id, device, expiresAt: now + ticketLife });
      const connectionExpiresAt = Math.floor((now + connectionLife) / 1000);
      return { signalPushVersion: 1, url: origin, token, connectionExpiresAt };
    },
  };

  return {
    routes,

    /** Each ticket opens one connection. */
    accept(request: IncomingMessage, socket: Duplex, head: Buffer) {
      const token = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
      const ticket = tickets.get(token);
      tickets.delete(token);
      if (!ticket || ticket.expiresAt < Date.now()) {
        socket.end('HTTP/1.1 401 Unauthorized\r\nconnection: close\r\n\r\n');
        return;
      }
      server.handleUpgrade(request, socket, head, (connection) => {
        sockets.set(connection, ticket);
        const expiry = setTimeout(() => connection.close(), connectionLife);
        connection
          .on('error', () => {})
          .once('close', () => {
            clearTimeout(expiry);
            sockets.delete(connection);
          });
      });
    },

    /** To all computers of the account, or to one. */
    send(account: Account, hint: Hint, device?: string) {
      for (const [connection, ticket] of sockets) {
        const addressed = ticket.account === account.user.id && (device === undefined || ticket.device === device);
        if (addressed) connection.send(JSON.stringify({ v: 1, ...hint }));
      }
    },

    /** Cuts every connection, as a failing network does. */
    disconnect() {
      for (const connection of sockets.keys()) connection.terminate();
    },
  };
}

export type Push = ReturnType<typeof createPush>;
