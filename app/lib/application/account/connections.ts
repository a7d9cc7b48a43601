/*
 * Takes an endpoint with optional data and sends it to a local handler or to the remote service,
 * inside `withCommand` unless the call is free of it. `request` captures the account context
 * first, and that context is checked again after the slow steps, so an answer for a former account
 * is dropped. Calls that need a device route first re-enter `request` for the capabilities and go
 * on with a fresh context. State answers are merged with local knowledge before they return, and
 * simultaneous plain state reads share the promise in `stateRead`.
 */
import type { AccountContext, Capabilities, ServiceCall } from '../../contracts/account.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { ProfileView } from '../../contracts/profile.js';

export type ConnectionsContext = AccountContext<Pick<ProfileView, 'notificationsReset'>>;

interface Dependencies {
  captureContext: () => ConnectionsContext;
  /** False while the official service is in maintenance for this account. */
  active: () => boolean;
  events: (context: ConnectionsContext, endpoint: string) => unknown;
  runtimes: (data?: unknown) => unknown;
  gitlab: (data?: unknown) => unknown;
  /** Makes sure that the service knows this device. */
  route: (caps: Capabilities) => Promise<unknown>;
  remote: (context: ConnectionsContext, endpoint: string, data?: unknown, signal?: AbortSignal) => Promise<any>;
  /** Adds what only this computer knows to the service's state. */
  merge: (context: ConnectionsContext, state: any) => Promise<any>;
  notifications: { afterRemote: (context: ConnectionsContext, endpoint: string, data?: unknown) => unknown };
  /** Keeps the latest state of the account. */
  sources: (scope: string, state: any) => unknown;
  withCommand: <Result>(task: () => Promise<Result>) => Promise<Result>;
  log: Log;
}

const runtimesPath = '/api/v1/runtimes';
const gitlabPath = '/api/v1/connections/gitlab/local';
/**
 * Accepts the bare path, a subpath or a query, but not a longer name such as
 * `/api/v1/eventsource`.
 */
const eventsPath = /^\/api\/v1\/events(?:[/?]|$)/;
const desktopReads = /^\/api\/v1\/connections\/desktop\/(?:google|gmail)\/(?:status|folders|inspect|operation)$/;
const needsRoute = new RegExp(
  '^/api/v1/connections/(?:(?:notion|gitlab|gitee)/authorize|' +
    'desktop/(?:google|gmail)/(?:authorize|picker|folders|inspect|status|disconnect))$',
);

/** The window's way to the service. Some paths are answered on this computer and never leave it. */
export function createConnectionsService(deps: Dependencies) {
  // Holds the newest unfinished read; it is no cache of finished answers.
  let stateRead: { context: ConnectionsContext; answer: Promise<any> } | undefined;

  /** Binding can change the device id, and with it every context captured before. */
  async function provisionRoute(context: ConnectionsContext): Promise<ConnectionsContext> {
    // This nested call has no data, so it neither enters `withCommand` again nor asks for a route
    // itself.
    await deps.route(await request('/api/v1/capabilities'));
    const next = deps.captureContext();
    // The revision is left out because binding may raise it; requiring it to match would refuse
    // the very change this step causes.
    if (next.scope !== context.scope || next.epoch !== context.epoch) {
      throw new Failure('selected_service_or_space_changed');
    }
    return next;
  }

  async function answer(context: ConnectionsContext, endpoint: string, data?: unknown, signal?: AbortSignal) {
    // Comes before the local paths too, so even events fail during maintenance.
    if (!deps.active()) throw new Failure('service_maintenance');
    if (data === undefined && eventsPath.test(endpoint)) return deps.events(context, endpoint);
    if (endpoint === runtimesPath) return deps.runtimes(data);
    if (endpoint === gitlabPath) return deps.gitlab(data);
    // The test is for presence, so an empty or null value is refused as well, before anything
    // reaches `remote`.
    if (/^\/api\/v1\/connections\/(?:feishu|lark)/.test(endpoint) && (data as any)?.app_secret !== undefined) {
      throw new Failure('feishu_local_collection_required');
    }
    // The replaced context serves the remote call and all later checks; the one captured earlier
    // may be stale after binding.
    if (data !== undefined && needsRoute.test(endpoint)) context = await provisionRoute(context);

    const result: unknown = await deps.remote(context, endpoint, data, signal);
    context.assertCurrent();
    await deps.notifications.afterRemote(context, endpoint, data);
    if (endpoint !== '/api/v1/state' && endpoint !== '/api/v1/connections') return result;
    const state: unknown = await deps.merge(context, result);
    // The merge waits too, so the account is checked again before its state is kept under this
    // scope.
    context.assertCurrent();
    if (endpoint === '/api/v1/state') await deps.sources(context.scope, state);
    return state;
  }

  async function logged(context: ConnectionsContext, endpoint: string, data?: unknown, signal?: AbortSignal) {
    try {
      return await answer(context, endpoint, data, signal);
    } catch (error) {
      // Logging is not awaited, so it doesn't delay the failure, and the data is left out of the
      // entry.
      void deps.log('api', codeOf(error), { endpoint });
      throw error;
    }
  }

  function readState(context: ConnectionsContext): Promise<any> {
    const { scope, revision, epoch } = context;
    const running = stateRead?.context;
    // Each request captures a new context object, so the fields are compared and not the identity.
    if (stateRead && running?.scope === scope && running.revision === revision && running.epoch === epoch) {
      return stateRead.answer;
    }
    const read = {
      context,
      answer: logged(context, '/api/v1/state')
        .then((state: unknown) => {
          // `sources` was awaited after the last check, so the account may have changed once more.
          context.assertCurrent();
          return state;
        })
        .finally(() => {
          // A read for a newer login may have taken the slot, and an older one that ends late must
          // not clear it. Failed reads free the slot as well, so the next call asks again.
          if (stateRead === read) stateRead = undefined;
        }),
    };
    stateRead = read;
    return read.answer;
  }

  const request: ServiceCall = async (endpoint, data, signal) => {
    const context = deps.captureContext();
    if (typeof endpoint !== 'string') throw new Failure('invalid_api_path');
    // A read with a signal stays separate, since aborting a shared one would end it for the other
    // callers.
    if (endpoint === '/api/v1/state' && data === undefined && !signal) return readState(context);

    const run = () => logged(context, endpoint, data, signal);
    // On the operation path `{ id: '1' }` runs directly, while `{ id: '1', cancel: true }` goes
    // through `withCommand`.
    const reads = desktopReads.test(endpoint) && (data as any)?.cancel !== true;
    const free = data === undefined || endpoint === runtimesPath || endpoint === gitlabPath || reads;
    return free ? run() : deps.withCommand(run);
  };

  return { request };
}
