/*
 * Runs the reference receiver on a held clock with a made-up platform, made-up sockets and a store
 * that is a JSON string. Comments go in through a socket's tell; what comes out is seen in the
 * stored queue, the list of sent reports, the signals, the events and the public state. Tests
 * change world to make the disk slow, the network fail, the service refuse or the computer's clock
 * jump back. begin has to run first, since it starts the receiver and hands out the first socket.
 */
import { expect, onTestFinished, test } from 'vitest';
import { heldClock } from '../../../../../test/support/clock.js';
import { createLocalFeishuAPI } from '../../../clients/sources/feishu/open-api.js';
import { Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { SignalRecord } from '../../../contracts/reception/signals.js';
import { requiredScopes } from '../../../domain/sources/feishu/app-access.js';
import { cancelledBy } from '../../../infrastructure/http.js';
import { createFeishuReferenceReceiver, type ReferenceEvent } from './reference-receiver.js';

/**
 * The appId comes back in the path of the application answer and in the app_id of the comments, so
 * the three must change together.
 */
const owner: ProfileView = {
  baseURL: 'https://service.test',
  key: 'key',
  spaceId: 'space',
  mode: 'self',
  deviceId: 'device',
  feishu: { appId: 'cli_app', secret: 'secret-secret' },
};
const minute = 60_000;

function setUp() {
  const clock = heldClock();
  const events: ReferenceEvent[] = [];
  const signals: SignalRecord[] = [];
  const sent: string[] = [];
  const sockets: { state: string; closed: boolean; tell(event: object): Promise<void> }[] = [];
  // Kept as text, so that a new start reads what was written and shares no objects with the run
  // before.
  let stored = 'null';
  /** What the outside world does; tests change it. */
  const world = {
    profile: owner as ProfileView | null,
    scopes: [...requiredScopes],
    online: true,
    socket: 'connected',
    /** How often the window was asked to look again. */
    hints: 0,
    save: async () => {},
    answer: async (): Promise<object> => ({ ok: true }),
    /** How far the computer's clock was set back. Nothing that is to be tried again may wait for it. */
    back: 0,
  };

  const answers: Record<string, () => object> = {
    'auth/v3/tenant_access_token/internal': () => ({ tenant_access_token: 'token', expire: 7200 }),
    'application/v6/applications/cli_app': () => {
      const scopes = world.scopes.map((scope) => ({ scope, token_types: ['tenant'] }));
      return { data: { app: { app_name: 'Garden', online_version_id: '1', scopes } } };
    },
    'bot/v3/info': () => ({ bot: { open_id: 'ou_bot', app_name: 'Garden bot' } }),
    'tenant/v2/tenant/query': () => ({ data: { tenant: { tenant_key: 'acme' } } }),
    'drive/v1/metas/batch_query': () => ({
      data: { metas: [{ doc_token: 'doc', doc_type: 'docx', url: 'https://acme.feishu.cn/docx/doc?from=x' }] },
    }),
  };
  // Being offline is a TypeError, as with the real fetch. A path that isn't in answers fails with
  // a TypeError too, so a new platform call needs an entry there.
  const platform: typeof fetch = async (url) => {
    if (!world.online) throw new TypeError('fetch failed');
    const answer = answers[new URL(url as string).pathname.replace('/open-apis/', '')]!;
    return Response.json({ code: 0, ...answer() });
  };

  const receiver = createFeishuReferenceReceiver({
    getProfile: () => world.profile,
    load: async () => JSON.parse(stored) as unknown,
    async save(_owner, state) {
      // Comes before the write, so a save that is held back or fails leaves the old text in place.
      await world.save();
      stored = JSON.stringify(state);
    },
    async send(_owner, endpoint, data, signal) {
      // Noted before the answer, so failed tries count as well.
      sent.push(`${endpoint} ${(data as { event_id: string }).event_id}`);
      const answer = await world.answer();
      // An answer that arrives after the abort is lost to the receiver, as it would be with a
      // cancelled request.
      signal.throwIfAborted();
      return answer;
    },
    async connectSocket(_app, tell) {
      // A socket takes the state that world has when it is opened. Changing world.socket later
      // affects new sockets only; an open one changes through its own state.
      const socket = { state: world.socket, closed: false, tell };
      sockets.push(socket);
      return { state: () => socket.state, close: () => void (socket.closed = true) };
    },
    apiFor: (profile, signal) =>
      createLocalFeishuAPI(profile.feishu!, signal ? cancelledBy(signal, platform) : platform, 'feishu', clock.now),
    supportsBindings: () => true,
    recordUnbound: (_owner, signal) => void signals.push(signal),
    onEvent: (event) => void events.push(event),
    changed: () => void world.hints++,
    timers: clock.timers,
    // Only the wall clock can be set back; timers and the steady clock go on evenly.
    now: () => clock.now() - world.back,
    steady: clock.now,
  });
  onTestFinished(receiver.stop);

  const comment = (event_id: string, tenant_key = 'acme') => ({
    app_id: 'cli_app',
    event_type: 'drive.notice.comment_add_v1',
    event_id,
    tenant_key,
    is_mentioned: true,
    comment_id: '1',
    reply_id: '2',
    notice_meta: {
      notice_type: 'add_comment',
      file_type: 'docx',
      file_token: 'doc',
      to_user_id: { open_id: 'ou_bot' },
    },
  });
  return {
    clock,
    events,
    signals,
    sent,
    sockets,
    world,
    receiver,
    comment,
    // Reads what is on disk, not what the receiver remembers. Needs one save before it, as the
    // initial null has no queue.
    queued: () => ((JSON.parse(stored) as { queue: { event_id: string }[] }).queue ?? []).map((one) => one.event_id),
    source: async () => (await receiver.publicState(owner)).source,
    async begin() {
      receiver.start();
      await clock.advance(0);
      return sockets[0]!;
    },
  };
}

test('a comment is on disk before it is acknowledged, is reported once, and shows until a chat has it', async () => {
  const { begin, comment, clock, world, sent, signals, queued, source } = setUp();
  const socket = await begin();
  let write = () => {};
  world.save = () => new Promise((done) => (write = done));
  let acknowledged = false;
  const told = socket.tell(comment('one')).then(() => (acknowledged = true));
  await clock.settle();
  expect(acknowledged).toBe(false);
  // Exchanged before write is called, so that just the first save is held back.
  world.save = async () => {};
  write();
  await told;
  expect(queued()).toEqual(['one']);

  // Told three times in all: before the report, while it waits to be sent, and after it was sent.
  // One report and one signal must come of it.
  await socket.tell(comment('one'));
  world.answer = async () => ({ ok: true, pending: true });
  await clock.advance(0);
  await socket.tell(comment('one'));
  await clock.advance(minute);
  expect(sent).toEqual(['/api/v1/feishu/comment-references one']);
  // The query in the platform's address, "?from=x", must be gone.
  expect(signals).toMatchObject([{ url: 'https://acme.feishu.cn/docx/doc' }]);
  expect(await source()).toMatchObject({ last_event: { status: 'awaiting_binding' }, display_name: 'Garden bot' });
});

test('what cannot be kept is not acknowledged', async () => {
  const { begin, comment, world, queued } = setUp();
  // Reports keep failing, so nothing leaves the queue and it can fill up to its 256 places.
  world.answer = () => Promise.reject(new Failure('server_http_503'));
  const socket = await begin();
  for (let index = 0; index < 256; index++) await socket.tell(comment(`event-${index}`));
  await expect(socket.tell(comment('another'))).rejects.toThrow('feishu_queue_full');
  // The queue is still full here, so this error also shows that the tenant is checked before the
  // space.
  await expect(socket.tell(comment('foreign', 'other'))).rejects.toThrow('feishu_tenant_mismatch');
  world.profile = null;
  await expect(socket.tell(comment('late'))).rejects.toThrow('feishu_receiver_stopped');
  expect(queued()).toHaveLength(256);
});

test('a failed report is tried at growing distances, and dropped after half an hour or for good reasons', async () => {
  const { begin, comment, clock, world, sent, events, queued } = setUp();
  const socket = await begin();
  const times: number[] = [];
  world.answer = async () => {
    times.push(clock.now());
    throw new Failure('server_http_503');
  };
  await socket.tell(comment('one'));
  await clock.advance(minute);
  // One minute in, the tries at 0, 10 and 30 seconds are over and the next is due at 70. If
  // retries followed the wall clock, that one would come an hour late.
  world.back = 60 * minute;
  await clock.advance(28 * minute);
  // Because of the slice, times[index] is the try before time. The pauses double from 10 seconds
  // and stay at 120.
  const pauses = times.slice(1).map((time, index) => (time - times[index]!) / 1000);
  expect(pauses.slice(0, 6)).toEqual([10, 20, 40, 80, 120, 120]);
  // Makes 31 minutes since the first try, just beyond the half hour; at 29 the comment was still
  // being tried.
  await clock.advance(2 * minute);
  expect(events.at(-1)).toEqual({ status: 'feishu_reference_expired' });

  world.answer = () => Promise.reject(new Failure('origin_conflict'));
  const before = sent.length;
  await socket.tell(comment('two'));
  await clock.advance(minute);
  expect(sent.length - before).toBe(1);
  expect(queued()).toEqual([]);
});

test('a comment outlives the time in which nobody tries, but not half an hour of tries', async () => {
  const { begin, comment, clock, world, queued, receiver } = setUp();
  const socket = await begin();
  world.answer = () => Promise.reject(new Failure('server_http_503'));
  await socket.tell(comment('one'));
  // Three rounds give 27 minutes of tries, although more than 24 hours pass on the clock. The last
  // 9 minutes make 36, which is over the limit of 30.
  for (let night = 0; night < 3; night++) {
    await clock.advance(9 * minute);
    await receiver.stop();
    await clock.advance(8 * 60 * minute);
    expect(queued()).toEqual(['one']);
    receiver.start();
  }
  await clock.advance(9 * minute);
  expect(queued()).toEqual([]);
});

test('what was being reported at the end of a run is reported again by the next', async () => {
  const { begin, comment, clock, world, sent, receiver } = setUp();
  const socket = await begin();
  let answer = (_value: object) => {};
  world.answer = () => new Promise((done) => (answer = done));
  await socket.tell(comment('one'));
  // Lets the report go out, which puts the real resolver into answer; stopping earlier would leave
  // nothing on its way.
  await clock.advance(0);
  const stopped = receiver.stop();
  answer({ ok: true });
  await stopped;
  world.answer = async () => ({ ok: true });
  receiver.start();
  await clock.advance(0);
  expect(sent).toHaveLength(2);
});

test('an app that is approved later, or a network that comes back, needs nobody', async () => {
  const { begin, clock, world, sockets, source } = setUp();
  world.online = false;
  await begin();
  expect(sockets).toEqual([]);
  world.online = true;
  world.back = 60 * minute;
  // Takes from the copy in world, not from requiredScopes itself. The scope pushed back below has
  // to be the one removed here.
  world.scopes.pop();
  await clock.advance(minute + 5000);
  expect(await source()).toMatchObject({ status: 'pending', last_error: 'feishu_tenant_permission_required' });
  world.scopes.push('tenant:tenant:readonly');
  await clock.advance(15 * minute);
  expect(await source()).toMatchObject({ status: 'ready', connection: 'connected' });
  expect(sockets).toHaveLength(1);
});

test.each(['failed', 'idle'])('a connection that is %s is opened again ever more slowly', async (state) => {
  const { begin, clock, world, sockets, source } = setUp();
  world.socket = state;
  await begin();
  await clock.advance(minute);
  // Takes the number as it is now, to be compared after nine more minutes of trouble.
  const { hints } = world;
  world.socket = 'connecting';
  world.back = 60 * minute;
  await clock.advance(2 * minute);
  // Sets both the newest open socket and those still to be opened, so that the trouble goes on
  // after the spell of connecting.
  world.socket = sockets.at(-1)!.state = state;
  await clock.advance(7 * minute);
  // The window is told about the trouble in the first minute and not again while it lasts. The
  // third hint comes with the recovery.
  expect([hints, world.hints]).toEqual([2, 2]);
  // Ten minutes have passed, so fewer than nine openings means less than one a minute.
  expect(sockets.length).toBeLessThan(9);
  expect(sockets.slice(0, -1).every(({ closed }) => closed)).toBe(true);
  expect(await source()).toMatchObject({ last_error: 'feishu_websocket_failed' });
  world.socket = 'connected';
  await clock.advance(3 * minute);
  expect((await source())!.last_error).toBeUndefined();
  expect(world.hints).toBe(3);
});
