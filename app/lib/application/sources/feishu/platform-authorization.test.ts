/*
 * Runs the authorization service on a held clock against a made-up platform and an app record kept
 * in memory. A test calls begin, which starts the ticking and saves a waiting registration, then
 * changes world to decide what the platform answers, whether somebody else is at work, or whether
 * the disk is full. Advancing the clock lets the one-second tick poll by itself. Results are read
 * from world.app, from the counters in heard and from the status action.
 */
import { expect, onTestFinished, test } from 'vitest';
import { heldClock } from '../../../../../test/support/clock.js';
import { createRegistrationClient } from '../../../clients/sources/feishu/registration.js';
import { Failure } from '../../../contracts/failure.js';
import type { OperationLease } from '../../../contracts/operations.js';
import type { ReceiverAppInput } from '../../../contracts/sources/receiver-apps.js';
import { createPlatformAuthorizationService, type ReceiverApp } from './platform-authorization.js';

const pending = { error: 'authorization_pending' };
const granted = { client_id: 'cli_new', client_secret: 'told only once', user_info: { open_id: 'ou_ana' } };

function setUp() {
  const clock = heldClock();
  // Counts calls to changed, tasks that really ran alone, and restarts that came to their end.
  const heard = { changes: 0, alone: 0, restarts: 0 };
  const world = {
    app: { pending: null, application: null, notificationsReset: false } as ReceiverApp,
    answer: async (): Promise<object> => pending,
    occupied: '',
    full: false,
    restart: async () => {},
  };
  // The form body is parsed as a query string to tell a begin from a poll. world.answer is looked
  // up per request, so a test can swap it between two polls.
  const platform: typeof fetch = async (_url, options) => {
    const { searchParams } = new URL(`https://x/?${String(options!.body as URLSearchParams)}`);
    const begun = { device_code: 'device', user_code: 'user', verification_uri: 'https://open.feishu.cn/page' };
    return Response.json(searchParams.get('action') === 'begin' ? { ...begun, expires_in: 600 } : await world.answer());
  };
  const service = createPlatformAuthorizationService({
    provider: 'feishu',
    captureContext: () => ({
      scope: 'account',
      epoch: 1,
      // Never throws, so a call here becomes outdated only through the service's own ending
      // signal.
      assertCurrent: () => {},
      current: () => world.app,
      async save(patch) {
        if (world.full) throw new Error('ENOSPC');
        world.app = { ...world.app, ...patch };
      },
    }),
    // Throws before it counts, so alone stays 0 while somebody else is at work.
    async withChange(_context, task) {
      if (world.occupied) throw new Failure(world.occupied);
      heard.alone++;
      await task((() => {}) as OperationLease);
    },
    connection: {
      state: async () => ({ documents: {} }),
      verify: async () => {},
      async reconfigure(_context, task) {
        // A restart that hangs is neither counted nor followed by the task.
        await world.restart();
        heard.restarts++;
        await task();
      },
    },
    capabilities: async () => ({ apiVersion: 'v1', spaceId: 'space', feishuReferenceVersion: 1 }),
    notifySettings: async () => {},
    validateCredentials: async () => {},
    changed: () => void heard.changes++,
    begun: () => world.app.pending !== null,
    canRun: () => true,
    registration: createRegistrationClient(platform, clock.now),
    timers: clock.timers,
    steady: clock.now,
  });
  onTestFinished(service.stop);
  const ask = (input: ReceiverAppInput) => service.execute(input);
  return {
    clock,
    heard,
    world,
    service,
    ask,
    async begin() {
      service.start();
      await ask({ action: 'begin' });
      // Beginning itself runs alone and reports a change. Both are set back so that a test counts
      // just what follows.
      Object.assign(heard, { changes: 0, alone: 0 });
    },
  };
}

test('a code that waits disturbs nobody', async () => {
  const { begin, ask, clock, heard, world } = setUp();
  await begin();
  // From here withChange would throw. Polling for two minutes must therefore get by without it,
  // and unchanged answers must not call changed.
  world.occupied = 'channel_operation_in_progress';
  await clock.advance(120_000);
  expect(heard).toEqual({ changes: 0, alone: 0, restarts: 0 });
  expect(world.app.pending!.nextPoll).toBeGreaterThan(clock.now());
  expect(await ask({ action: 'status' })).toMatchObject({ pending: true, authorizationError: '' });
});

test('a new app is kept at once, however long agents go on, and receiving learns of it when they have ended', async () => {
  const { begin, clock, heard, world, ask } = setUp();
  await begin();
  world.occupied = 'channel_operation_in_progress';
  world.answer = async () => granted;
  // The app is saved first; the refused withChange is then swallowed because the scope is still
  // unsettled. That leaves the restart to a later tick.
  await clock.advance(10_000);
  expect(world.app).toMatchObject({ application: { appId: 'cli_new', secret: 'told only once' }, pending: null });
  expect(heard).toMatchObject({ changes: expect.any(Number), restarts: 0 });

  let finish = () => {};
  world.restart = () => new Promise((done) => (finish = done));
  world.occupied = '';
  await clock.advance(2000);
  expect(await ask({ action: 'status' })).toMatchObject({ configured: true, authorizationError: '' });
  finish();
  // settle clears unsettled before it restarts, so ten more ticks must not bring a second restart.
  await clock.advance(10_000);
  expect(heard.restarts).toBe(1);
});

test('a new app that could not be saved is saved later', async () => {
  const { begin, clock, world, ask } = setUp();
  await begin();
  world.answer = async () => {
    // The disk fills up only once the secret has been told, so the save fails while the scope
    // still holds the credentials in received.
    world.full = true;
    return granted;
  };
  await clock.advance(20_000);
  expect(await ask({ action: 'status' })).toMatchObject({ pending: true, configured: false });
  world.full = false;
  // Asking again would now end the registration. The app can be saved only if the retry uses
  // received and doesn't poll.
  world.answer = async () => ({ error: 'expired_token' });
  await clock.advance(10_000);
  expect(world.app.application).toMatchObject({ appId: 'cli_new' });
});

test('the application ends while the platform tells the secret: it is there afterwards', async () => {
  const { begin, clock, service, world } = setUp();
  await begin();
  let tell = (_answer: object) => {};
  world.answer = () => new Promise((done) => (tell = done));
  await clock.advance(6000);
  // stop aborts the scope but not the poll's own request, so an answer within two seconds still
  // reaches save. Restarting is then refused, as the scope has ended.
  const stopped = service.stop();
  tell(granted);
  await stopped;
  expect(world.app.application).toMatchObject({ appId: 'cli_new' });
});

test('a platform that says nothing holds the end up for two seconds', async () => {
  const { begin, clock, service, world } = setUp();
  await begin();
  world.answer = () => new Promise(() => {});
  await clock.advance(6000);
  const stopped = service.stop();
  // Matches lastPatience: after 2000 ms stop aborts the request. The registration stays saved,
  // since an aborted poll isn't among the errors that end one.
  await clock.advance(2000);
  await stopped;
  expect(world.app.pending).not.toBeNull();
});

test('an action waits for a running question, which may bring an app', async () => {
  const { begin, clock, world, ask } = setUp();
  await begin();
  let tell = (_answer: object) => {};
  world.answer = () => new Promise((done) => (tell = done));
  await clock.advance(6000);
  // execute awaits the running poll before it acts. By then the app is saved, so even a refresh is
  // refused instead of replacing it.
  const refreshed = ask({ action: 'begin', refresh: true });
  tell(granted);
  await expect(refreshed).rejects.toThrow('feishu_app_already_connected');
  await expect(ask({ action: 'disconnect', appId: 'cli_old', confirm: true })).rejects.toThrow(
    'feishu_disconnect_confirmation_required',
  );
  await ask({ action: 'disconnect', appId: 'cli_new', confirm: true });
  expect(world.app.application).toBeNull();
});

test('a code that has ended is forgotten, with its reason', async () => {
  const { begin, clock, world, ask } = setUp();
  await begin();
  world.answer = async () => ({ error: 'access_denied' });
  await clock.advance(10_000);
  expect(await ask({ action: 'status' })).toMatchObject({
    pending: false,
    expired: false,
    authorizationError: 'feishu_registration_denied',
  });
  await ask({ action: 'begin' });
  world.answer = async () => pending;
  // The code lives 600 seconds and the platform keeps saying "pending", so the end has to be
  // noticed without its help. Five seconds are left over for the last poll.
  await clock.advance(605_000);
  expect(await ask({ action: 'status' })).toMatchObject({ authorizationError: 'feishu_registration_expired' });
});

test('what hangs when the service stops holds up no registration after the next start', async () => {
  const { begin, clock, heard, world, service } = setUp();
  await begin();
  world.occupied = 'channel_operation_in_progress';
  world.answer = async () => granted;
  await clock.advance(10_000);
  world.restart = () => new Promise(() => {});
  world.occupied = '';
  await clock.advance(2000);
  // Shows that the restart has begun and now hangs, which keeps reconciling set and blocks further
  // ticks until stop clears it.
  expect(heard.alone).toBe(1);
  await service.stop();

  world.restart = async () => {};
  world.app = { ...world.app, application: null };
  await begin();
  await clock.advance(10_000);
  expect(world.app.application).toMatchObject({ appId: 'cli_new' });
});
