import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { isFromStranger } from '../tcp-table.js';
import { authorizationResultPage, authorizationSuccessPage, type ResultStatus } from './authorization-result.js';

export interface AuthorizationProof {
  verifier: string;
  state: string;
  /** The S256 challenge of the verifier. */
  challenge: string;
}

export function authorizationProof(): AuthorizationProof {
  const verifier = randomBytes(32).toString('base64url');
  return {
    verifier,
    state: randomBytes(24).toString('hex'),
    challenge: createHash('sha256').update(verifier).digest('base64url'),
  };
}

export interface CallbackRequest {
  method: string;
  path: string;
  state: string | null;
  code: string | null;
  error: string | null;
}

export interface CallbackResult {
  status: ResultStatus;
  locale?: string;
}

/** Decides about each request; a failure counts as an invalid request. */
type CallbackHandler = (request: CallbackRequest) => Promise<CallbackResult> | CallbackResult;

interface Dependencies {
  /** Shows the window after a success. */
  connected?: () => unknown;
  log: Log;
  /** Whether the system opens the application for its return link. */
  openApp?: () => boolean;
}

const invalid: CallbackResult = { status: 'expired' };

/** Waits on this computer for the browser to come back, for one authorization. */
export function createAuthorizationListener({ connected, log, openApp = () => false }: Dependencies) {
  const server = createServer();
  const sockets = new Set<Socket>();
  const answering = new Set<Socket>();
  let closed = false;

  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.once('close', () => {
      sockets.delete(socket);
      answering.delete(socket);
    });
  });

  function read({ method = '', url = '' }: IncomingMessage): CallbackRequest {
    const { port } = server.address() as AddressInfo;
    const { pathname, searchParams } = new URL(url, `http://127.0.0.1:${port}`);
    const value = (name: string) => searchParams.get(name);
    return { method, path: pathname, state: value('state'), code: value('code'), error: value('error') };
  }

  async function showApplication() {
    try {
      await connected?.();
    } catch {
      await log('authorization', '服务已连接，无法显示客户端窗口');
    }
  }

  return {
    /** Gives the port. */
    async listen(handler: CallbackHandler): Promise<number> {
      server.on('request', (request, response) => {
        answering.add(request.socket);
        // Whoever sees the page's address in the list of processes could open it first.
        void (async () => ((await isFromStranger(request.socket)) ? invalid : handler(read(request))))()
          .catch(() => invalid)
          .then(({ status, locale }) => {
            const success = status === 'logged-in' || status === 'browser-checked';
            const link = status !== 'expired' && openApp();
            const { headers, body } = success
              ? authorizationSuccessPage(locale, link, status)
              : authorizationResultPage({ status, locale, openApp: link });
            // The listener is closing by now; this connection ends with its answer.
            response.writeHead(success ? 200 : 400, { ...headers, connection: 'close' }).end(body);
            if (success) void showApplication();
          });
      });
      server.listen(0, '127.0.0.1');
      await once(server, 'listening');
      if (closed) {
        server.close();
        throw new Failure('authorization_cancelled');
      }
      return (server.address() as AddressInfo).port;
    },

    /** Accepts nothing more at once, and resolves when the answers under way are written. */
    close(): Promise<void> {
      closed = true;
      for (const socket of sockets) if (!answering.has(socket)) socket.destroy();
      return new Promise((done) => server.close(() => done()));
    },
  };
}

export type AuthorizationListener = ReturnType<typeof createAuthorizationListener>;
