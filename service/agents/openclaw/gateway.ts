/*
 * Serves conversations, plugins and configuration as JSON calls over HTTP on the local machine,
 * and holds the client for them. A call names a method and its parameters; the server looks the
 * method up in a table and replies with either a result or an error, which the client returns or
 * throws. Both sides meet through a file in the state folder that holds the port and the token.
 * Plugins are loaded before the server listens, and the file is written before the parent process
 * hears that it is ready.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { createServer, request, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { readBody } from '../../http.js';
import { readJSON } from '../files.js';
import { changeConfiguration, hashOf, merged, readConfiguration } from './configuration.js';
import { createConversations, type Chat, type Conversation } from './conversations.js';
import { createPlugins } from './plugins.js';
import { files, ownHost } from './state.js';

/**
 * Kept in a file that can outlast the process, so finding it doesn't prove that a gateway still
 * runs.
 */
interface Running {
  port: number;
  pid: number;
  /** Keeps pages in a browser out. */
  token: string;
}

/** Runs until it is told to end, or until the process that started it has ended. */
export async function runGateway(state: string): Promise<void> {
  const host = ownHost();
  const plugins = createPlugins(state, host);
  const conversations = createConversations({ state, host, plugins });
  const token = randomBytes(16).toString('hex');

  const methods: Record<string, (params: any) => unknown> = {
    health: () => ({ ok: true }),
    'config.get'() {
      const config = readConfiguration(state);
      return { hash: hashOf(config), config };
    },
    async 'config.patch'({ baseHash, raw }: { baseHash: string; raw: string }) {
      const config = await changeConfiguration(state, (current) => {
        // Checked within the change, against the configuration about to be replaced. Of two
        // patches based on the same hash, the second fails once the first has altered something,
        // and throwing here keeps the file as it was.
        if (hashOf(current) !== baseHash) throw new Error('config changed since last load');
        return merged(current, JSON.parse(raw));
      });
      return { hash: hashOf(config), config };
    },
    'plugins.reload': ({ id }: { id: string }) => plugins.reload(id),
    'sessions.list'({ limit = 1000, search = '' }: { limit?: number; search?: string }) {
      const all = conversations.list().map(({ sessionId, key }) => ({ sessionId, key }));
      const sessions = all.filter(({ sessionId, key }) => `${sessionId} ${key}`.includes(search));
      const page = sessions.slice(0, limit);
      // The count is that of the page, not of all matches: five matches with a limit of 2 give a
      // count of 2 and hasMore true.
      return { sessions: page, count: page.length, hasMore: page.length < sessions.length };
    },
    'sessions.open': (chat: Chat): Promise<Conversation> => conversations.open(chat),
    'sessions.get': ({ sessionId }: { sessionId: string }) =>
      conversations.list().find((conversation) => conversation.sessionId === sessionId) ?? null,
    async agent({ sessionId, message, timeout = 600, idempotencyKey = randomUUID(), expectFinal }) {
      const run = conversations.run(sessionId, idempotencyKey, message);
      if (!expectFinal) return { runId: idempotencyKey, status: 'accepted' };
      let timer: NodeJS.Timeout | undefined;
      // The limit is in seconds, 600 being ten minutes. It ends only the waiting: the run goes on,
      // and a later call with the same key can wait for it again.
      const late = new Promise<{ status: string }>((done) => {
        timer = setTimeout(() => done({ status: 'timeout' }), timeout * 1000);
      });
      const { status } = await Promise.race([run, late]).finally(() => clearTimeout(timer));
      return { runId: idempotencyKey, status };
    },
  };

  async function answer(call: IncomingMessage): Promise<unknown> {
    if (call.headers.authorization !== `Bearer ${token}`) throw new Error('unauthorized');
    const { method, params } = JSON.parse(await readBody(call)) as { method: string; params?: object };
    // Looks at the table's own members only, so an inherited name such as toString is no method.
    if (!Object.hasOwn(methods, method)) throw new Error(`unknown method: ${method}`);
    return methods[method]!(params ?? {});
  }

  const server = createServer((call, response) => {
    void answer(call)
      .then(
        (result) => ({ result }),
        (error: unknown) => ({ error: (error as Error).message }),
      )
      .then((body) => response.end(JSON.stringify(body)));
  });
  await plugins.loadAll();
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((done, fail) => server.once('error', fail).listen(0, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  await atomicJSON(files(state).gateway, { port, pid: process.pid, token } satisfies Running);

  const stop = () => void plugins.stop().then(() => process.exit());
  // The disconnect comes when the parent that holds the message channel ends, so the gateway
  // doesn't outlive it.
  process.once('SIGTERM', stop).once('SIGINT', stop).once('disconnect', stop);
  process.send?.('ready');
}

/**
 * Tells a failed connection, or a limit that passed before any response, from an error that the
 * gateway itself answered with.
 */
export class GatewayUnreachable extends Error {}

export const runningGateway = (state: string) => readJSON<Running>(files(state).gateway);

/** A run may take as long as its agent needs, so only the caller's limit counts. */
export async function callGateway(state: string, method: string, params: unknown = {}, limit = 0): Promise<any> {
  // Nobody listens on the first port.
  const gateway = runningGateway(state) ?? { port: 1, token: '' };
  const text = await new Promise<string>((done, fail) => {
    // A limit of 0 spreads to nothing, so the request then has no signal and waits as long as it
    // takes.
    const call = request({
      host: '127.0.0.1',
      port: gateway.port,
      method: 'POST',
      headers: { authorization: `Bearer ${gateway.token}` },
      agent: false,
      ...(limit && { signal: AbortSignal.timeout(limit) }),
    });
    call
      .on('error', ({ message }) => fail(new GatewayUnreachable(message)))
      .on('response', (response) => {
        let body = '';
        response.setEncoding('utf8').on('data', (part: string) => (body += part));
        response.on('end', () => done(body)).on('error', fail);
      });
    call.end(JSON.stringify({ method, params }));
  });
  const { result, error } = JSON.parse(text) as { result?: unknown; error?: string };
  if (error !== undefined) throw new Error(error);
  return result;
}
