/*
 * Drives the connections service's `request` against in-memory fakes, and tests the state merge on
 * its own with fixed receivers. One mutable record, `now`, plays the account: a captured context
 * copies it and later compares itself with it, so a test changes accounts by writing to `now`. The
 * fakes record endpoints, leases and route provisioning, which is how a test tells where a call
 * went and what it cost.
 */
import { expect, test, vi } from 'vitest';
import { Failure } from '../../contracts/failure.js';
import { createStateMerge } from './connections-state.js';
import { createConnectionsService, type ConnectionsContext } from './connections.js';

/**
 * The returned object shares `now` and `calls` with the fakes by reference, so tests must change
 * the fields of `now` and not replace the object.
 */
function setUp() {
  const now = { epoch: 1, revision: 1, scope: 'a', active: true };
  const captureContext = (): ConnectionsContext => {
    const captured = { ...now };
    const assertCurrent = () => {
      // `active` is not compared, so maintenance alone does not make a context stale.
      if (captured.epoch !== now.epoch || captured.revision !== now.revision || captured.scope !== now.scope) {
        throw new Failure('selected_service_or_space_changed');
      }
    };
    return { ...captured, owner: {}, signal: undefined, assertCurrent, current: () => ({}) };
  };
  const calls: string[] = [];
  const leased = vi.fn();
  const deps = {
    captureContext,
    active: () => now.active,
    events: vi.fn(() => 'events'),
    runtimes: vi.fn(() => 'runtimes'),
    gitlab: vi.fn(() => 'gitlab'),
    // The first route of an account changes its device id.
    route: vi.fn(async (): Promise<unknown> => now.revision++),
    remote: vi.fn(async (context: ConnectionsContext, endpoint: string): Promise<any> => {
      // The check comes before the push, so a call made with a stale context throws and leaves no
      // entry in `calls`.
      context.assertCurrent();
      calls.push(endpoint);
      return { endpoint };
    }),
    merge: vi.fn(async (_context: ConnectionsContext, state: any) => ({ ...state, merged: true })),
    notifications: { afterRemote: vi.fn() },
    sources: vi.fn(),
    withCommand<Result>(task: () => Promise<Result>) {
      leased();
      return task();
    },
    log: vi.fn(async () => {}),
  };
  return { ...deps, now, calls, leased, request: createConnectionsService(deps).request };
}

// Both callers get the very same merged object, not equal copies, and the scope goes to `sources`
// with it.
test('simultaneous reads of the state share one call, but not across a new login', async () => {
  const { request, calls, now, sources } = setUp();
  const shared = await Promise.all([request('/api/v1/state'), request('/api/v1/state')]);
  expect(shared[0]).toEqual({ endpoint: '/api/v1/state', merged: true });
  expect(shared[1]).toBe(shared[0]);
  expect(calls).toHaveLength(1);
  expect(sources).toHaveBeenCalledWith('a', shared[0]);

  // The second read is sent under revision 1 and the third under revision 2, which makes three
  // calls in all. The expectation is attached before the revision moves, so the rejection of the
  // old read already has a handler when it comes.
  const old = expect(request('/api/v1/state')).rejects.toThrow('selected_service_or_space_changed');
  now.revision++;
  await request('/api/v1/state');
  await old;
  expect(calls).toHaveLength(3);
});

// The runtimes row passes data, which would normally take the lease; its path alone exempts it.
// The events rows show that a query string still counts as the events path.
test.each([
  ['/api/v1/events', undefined, 'events'],
  ['/api/v1/events?limit=5', undefined, 'events'],
  ['/api/v1/runtimes', { action: 'detect' }, 'runtimes'],
  ['/api/v1/connections/gitlab/local', undefined, 'gitlab'],
])('%s is answered on this computer, without the lease', async (endpoint, data, answer) => {
  const { request, calls, leased } = setUp();
  expect(await request(endpoint, data)).toBe(answer);
  expect(calls).toEqual([]);
  expect(leased).not.toHaveBeenCalled();
});

// Lease and route are decided independently. Reading the Google status needs a route but no lease,
// while cancelling an operation needs the lease but no route. The same operation path without
// `cancel` needs neither.
test.each([
  ['github/sync', { all: true }, 1, 0],
  ['github/authorize', {}, 1, 0],
  ['notion/authorize', {}, 1, 1],
  ['desktop/google/status', {}, 0, 1],
  ['desktop/google/operation', { id: '1' }, 0, 0],
  ['desktop/google/operation', { id: '1', cancel: true }, 1, 0],
  ['desktop/gmail/disconnect', { confirm: true }, 1, 1],
  ['desktop/linear/authorize', {}, 1, 0],
])('%s %j takes %i lease and provisions %i route', async (path, data, leases, routes) => {
  // The route fake raises the revision, so rows with a route pass only if the call goes out with a
  // context captured afterwards. The capabilities read before it has no data and so adds nothing
  // to the lease count.
  const { request, calls, leased, route } = setUp();
  await request(`/api/v1/connections/${path}`, data);
  expect(leased).toHaveBeenCalledTimes(leases);
  expect(route).toHaveBeenCalledTimes(routes);
  expect(calls.at(-1)).toBe(`/api/v1/connections/${path}`);
});

test('a call is not sent for the account that came while its route was made', async () => {
  const { request, calls, route, now } = setUp();
  // The scope moves from 'a' to 'b' during provisioning, unlike the default fake, which moves just
  // the revision. The capabilities call had already gone out, so it is the one entry left in
  // `calls`.
  route.mockImplementation(async () => {
    now.scope = 'b';
  });
  const call = request('/api/v1/connections/notion/authorize', {});
  await expect(call).rejects.toThrow('selected_service_or_space_changed');
  expect(calls).toEqual(['/api/v1/capabilities']);
});

test('an application secret stays here, and nothing is asked during maintenance', async () => {
  const { request, calls, now, log } = setUp();
  const secret = request('/api/v1/connections/lark', { app_secret: 's' });
  await expect(secret).rejects.toThrow('feishu_local_collection_required');
  now.active = false;
  await expect(request('/api/v1/events')).rejects.toThrow('service_maintenance');
  expect(calls).toEqual([]);
  // The exact match also proves that the submitted data stays out of the log: an entry holds the
  // code and the endpoint, nothing more.
  expect(log.mock.calls).toEqual([
    ['api', 'feishu_local_collection_required', { endpoint: '/api/v1/connections/lark' }],
    ['api', 'service_maintenance', { endpoint: '/api/v1/events' }],
  ]);
});

test('the state carries this computer’s own connections', async () => {
  const { captureContext } = setUp();
  // Both receivers fill the key `both`, so the expected 'l' fixes the order in which the documents
  // are laid over each other: lark after feishu.
  const receiver = (source: string) => ({
    publicState: async () => ({ source, documents: { [source]: 1, both: source } }),
  });
  const receivers = { feishu: receiver('f'), lark: receiver('l'), gitlab: { publicState: async () => 'g' } };
  const profile = { notificationsReset: true, localNotificationContact: 'me' } as never;
  // The second source is accessible but switched off, and must therefore not be ready.
  const deviceSources = [
    { provider: 'mac-notifications', enabled: () => true, accessible: (scope: string) => scope === 'a' },
    { provider: 'iphone-notifications', enabled: () => false, accessible: () => true },
  ];
  // The contact and the notification switch start with values that the profile contradicts, so the
  // expected result shows the profile winning.
  const state = { connections: { github: {} }, default_contact: 'other', notifications_enabled: true };
  const early = createStateMerge({ profile: () => profile, receivers: () => undefined, deviceSources });
  // Without receivers the merge hands back the same object, untouched.
  expect(await early(captureContext(), state)).toBe(state);
  const merge = createStateMerge({ profile: () => profile, receivers: () => receivers, deviceSources });
  expect(await merge(captureContext(), state)).toEqual({
    connections: {
      github: {},
      'mac-notifications': { enabled: true, ready: true },
      'iphone-notifications': { enabled: false, ready: false },
    },
    default_contact: 'me',
    notifications_enabled: false,
    feishu_source: 'f',
    lark_source: 'l',
    gitlab_local: 'g',
    documents: { f: 1, l: 1, both: 'l' },
  });
});
