import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { codeOf, Failure, systemCode } from '../app/lib/contracts/failure.js';
import { isFromStranger } from '../app/lib/host/tcp-table.js';
import { accountRoutes } from './account.js';
import { artifactBindingRoutes } from './artifact-bindings.js';
import { capabilityRoutes } from './capabilities.js';
import { createCommentReferences } from './comment-references.js';
import { createConnections } from './connections/index.js';
import { createControl, type Control, type Seen } from './control.js';
import { deviceRoutes } from './devices.js';
import { dispatchRoutes } from './dispatches.js';
import { createFaults } from './faults.js';
import { createFeedback } from './feedback.js';
import { check, json, readJSON, type Answer, type Call, type Routes } from './http.js';
import { createGitlab } from './platforms/gitlab/index.js';
import { createPlatforms } from './platforms/index.js';
import { createWebPages } from './platforms/web.js';
import { createPush } from './push.js';
import { createReviews } from './reviews/index.js';
import { createSignIn, hashKey, type OpenCall } from './sign-in.js';
import { signalRoutes } from './signals.js';
import { openStore } from './store.js';

export interface ServiceOptions {
  /** Default: the port of the last run in `state`, else a free one. */
  port?: number;
  /** A folder that keeps everything across restarts. */
  state?: string;
}

export interface LocalService {
  /** The service's origin. */
  readonly address: string;
  readonly control: Control;
  stop(): Promise<void>;
}

/** A whole hosted service on this computer, for development and tests. */
export async function startService({ port, state }: ServiceOptions = {}): Promise<LocalService> {
  const store = await openStore(state);
  const { data } = store;
  const faults = createFaults();
  const seen: Seen[] = [];
  // Asked once when a connection opens and shared by all its requests. The entry goes with its
  // socket.
  const strangers = new WeakMap<object, Promise<boolean>>();
  // The last answer for each method and path, without the query, for faults that repeat it.
  const latest = new Map<string, Answer>();
  const signIn = createSignIn(store);
  const connections = createConnections(store);
  const push = createPush();
  const feedback = createFeedback(store, push);
  const references = createCommentReferences(push);
  const gitlab = createGitlab(store);
  const reviews = createReviews(store, push);
  const platforms = createPlatforms(store, reviews, gitlab, createWebPages(store, feedback));
  const control = createControl({
    store,
    faults,
    seen,
    push,
    feedback,
    platforms,
    gitlab,
    reviews,
    issueKey: signIn.issueKey,
  });

  // Calls from before there is a key: `perform` answers them without identifying anybody.
  const open: Routes<OpenCall> = signIn.routes;
  const routes: Routes = {
    ...capabilityRoutes(store),
    ...accountRoutes(store),
    ...deviceRoutes(store),
    ...artifactBindingRoutes(store, references),
    ...references.routes,
    ...connections.routes,
    ...signalRoutes(),
    ...dispatchRoutes(),
    ...push.routes,
    ...reviews.routes,
  };

  async function answer(request: IncomingMessage): Promise<Answer | 'drop'> {
    const host = request.headers.host ?? '';
    check(await isAdmitted(request), 'forbidden', 403);
    // Host and path come from the caller. Unchecked, a malformed pair would make `new URL` throw,
    // which ends as a 500 instead of a 404.
    check(URL.canParse(`http://${host}${request.url}`), 'not_found', 404);
    const url = new URL(`http://${host}${request.url}`);
    if (url.pathname.startsWith('/platforms/')) {
      const page = await platforms.answer(request, url);
      await store.save();
      return page;
    }
    if (url.pathname.startsWith('/collaborate/')) {
      const page = await reviews.page(request, url);
      await store.save();
      return page;
    }
    if (url.pathname === '/connect') return signIn.page(request, url.searchParams);

    const call = `${request.method} ${url.pathname}`;
    // Caught before `perform` would ask for a key, which a browser opening this address doesn't
    // send.
    if (/^(GET|POST) \/api\/v1\/connections\/\w+\/begin$/.test(call)) {
      const page = await connections.page(request, url);
      await store.save();
      return page;
    }
    const input = request.method === 'POST' ? await readJSON(request) : undefined;
    // Commands come before the notes, the faults and the maintenance check, so they don't appear
    // in `seen` and can still end a maintenance.
    if (call.startsWith('POST /control/')) return command(url.pathname.slice('/control/'.length), input);
    note(call, request, input);
    const fault = faults.take(call);
    if (fault && 'status' in fault) return { ...json(fault.status, null), body: fault.body };
    // A repeated answer does none of the work again. If the call has no earlier answer, it is
    // performed as usual.
    const earlier = fault && 'repeat' in fault ? latest.get(call) : undefined;
    if (earlier) return earlier;
    // A refusal by `perform` becomes a result here, so it can be held, dropped and repeated like a
    // success.
    const result = url.pathname.startsWith('/gitlab/')
      ? await gitlab.answer(request, url)
      : await perform(call, request, url, input).then((value) => json(200, value), refusal);
    // Saving comes before the hold and the drop, so a change lasts even if its caller never gets
    // the answer.
    if (input) await store.save();
    await faults.whileHeld(call);
    latest.set(call, result);
    return fault && 'drop' in fault ? 'drop' : result;
  }

  /** Behind the service may stand the user's own agents, which do as they are told. */
  const isAdmitted = async ({ headers, socket }: IncomingMessage) =>
    isOwnName(headers.host ?? '') && !(await strangers.get(socket));

  async function command(name: string, input: any): Promise<Answer> {
    // Only the control's own names count: an inherited one such as `toString` gives 404 instead of
    // being called.
    check(Object.hasOwn(control, name), 'not_found', 404);
    const result = (control as Record<string, (input: any) => unknown>)[name]!(input);
    await store.save();
    return json(200, result ?? {});
  }

  function note(call: string, request: IncomingMessage, data: any) {
    // The bodies of a sign-in hold secrets.
    seen.push({ call, device: header(request, 'x-tavirn-device'), ...(!Object.hasOwn(open, call) && { data }) });
    if (seen.length > 1000) seen.shift();
  }

  async function perform(call: string, request: IncomingMessage, url: URL, input: any): Promise<unknown> {
    // The order counts: the status must be answered during maintenance, and sign-in must work
    // without a key.
    if (call === 'GET /api/service-status') return data.status;
    check(data.status.phase !== 'maintenance', 'service_maintenance', 503);
    if (Object.hasOwn(open, call)) return open[call]!({ data: input, origin: url.origin });
    const caller = identify(request);
    const device = header(request, 'x-tavirn-device');
    check(/^[\w-]{0,128}$/.test(device), 'invalid_device');
    // As in "POST /api/v1/dispatches/:id/resolve".
    const ids: string[] = [];
    // Replaces each path segment that consists of exactly 32 or 48 lowercase hex digits. A round's
    // id has 24 bytes and so 48 digits: a path with a round and a remark ends in
    // `/:id/feedback/:id`, and the two ids arrive as `id` and `partId`.
    const route = call.replace(/(?<=\/)([0-9a-f]{32}|[0-9a-f]{48})(?=\/|$)/g, (id) => {
      ids.push(id);
      return ':id';
    });
    const [id = '', partId = ''] = ids;
    check(Object.hasOwn(routes, route), 'not_found', 404);
    return routes[route]!({ ...caller, device, id, partId, data: input, query: url.searchParams, origin: url.origin });
  }

  function identify(request: IncomingMessage): Pick<Call, 'key' | 'account'> {
    const [, token = ''] = /^Bearer (\S{32,})$/.exec(header(request, 'authorization')) ?? [];
    // The store knows keys only by their hash, so the token is hashed before the search.
    const hash = hashKey(token);
    const key = data.keys.find((known) => known.hash === hash);
    check(key, 'api_key_invalid', 401);
    const account = data.accounts.find(({ user }) => user.id === key.account);
    check(account && !account.deleted, 'account_deleted', 401);
    return { key, account };
  }

  function refusal(error: unknown): Answer {
    const code = codeOf(error);
    if (code === 'service_maintenance') return json(503, { error: code, serviceStatus: data.status });
    // Only a Failure with a status shows its code to the caller. Anything else is logged and
    // answered as an internal error.
    if (error instanceof Failure && error.status) return json(error.status, { data: { error: code } });
    console.error(error);
    return json(500, { data: { error: 'internal_error' } });
  }

  const server = createServer((request, response) => {
    const send = (result: Answer | 'drop') => {
      if (result === 'drop') response.destroy();
      else response.writeHead(result.status, result.headers).end(result.body);
    };
    // The catch covers `send` too: if `writeHead` throws on an impossible status, the caller still
    // gets a 500.
    void answer(request)
      .then(send)
      .catch((error: unknown) => send(refusal(error)));
  });
  server.on('connection', (socket) => void strangers.set(socket, isFromStranger(socket)));
  server.on('upgrade', (request, socket, head) => {
    // Node leaves an upgraded socket without an error handler, and an unhandled error on it would
    // end the process.
    socket.on('error', () => {});
    void isAdmitted(request).then((admitted) => {
      // The service may have been stopped while the admission was being decided. A socket accepted
      // after that would miss the disconnecting in `stop`.
      if (!admitted || !server.listening) socket.destroy();
      else if (request.url === '/connect') push.accept(request, socket, head);
      else if (!platforms.accept(request, socket, head)) socket.destroy();
    });
  });
  const listen = (at: number) =>
    new Promise<void>((done, fail) => {
      server.once('error', fail).listen(at, '127.0.0.1', done);
    });
  await listen(port ?? data.port).catch((error: unknown) => {
    // A desktop that has signed in looks for the service there.
    const isExpected = port !== undefined || data.keys.length > 0;
    if (isExpected || systemCode(error) !== 'EADDRINUSE') throw error;
    return listen(0);
  });
  // The real port is read back, since it may differ from the one tried, and saved for the next
  // run.
  data.port = (server.address() as AddressInfo).port;
  await store.save();

  return {
    address: `http://127.0.0.1:${data.port}`,
    control,
    async stop() {
      // `close` waits for open connections, so they are cut and held calls released before it is
      // awaited. Upgraded sockets aren't among those that `closeAllConnections` ends, hence the
      // two disconnects. On a second stop, `close` passes an error to `done`, which simply
      // resolves.
      const closed = new Promise((done) => server.close(done));
      server.closeAllConnections();
      push.disconnect();
      platforms.disconnect();
      faults.releaseAll();
      await closed;
      await store.save();
    },
  };
}

/** Only this computer's own names: a foreign name that leads here belongs to somebody's web page. */
const isOwnName = (host: string) => /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host);

const header = (request: IncomingMessage, name: string) => {
  const value = request.headers[name];
  return typeof value === 'string' ? value : '';
};
