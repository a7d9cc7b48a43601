/*
 * Drives the receiver service through starts, stops, retries and failures. The Bridge is a real
 * child process running a small script, while the service's answers, the clock and the other
 * dependencies are fakes that scene() builds. Each test changes `answers`, `world` or `deps`, then
 * calls the receiver or feeds it Bridge lines through says(), and compares its state with the
 * recorded calls. Planned waits move only through the held clock, but a process ends in real time,
 * so its end is awaited with expect.poll.
 */
import { chmodSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { scriptedBridge } from '../../../../../test/support/bridge/scripted-bridge.js';
import { heldClock } from '../../../../../test/support/clock.js';
import type { ReceiverRecord } from '../../../contracts/bridge.js';
import { Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import { createReceiverProcessHost } from '../../../host/reception/receiver-process.js';
import type { ReceiverDependencies } from './receiver-state.js';
import { createReceiverService } from './receiver.js';

/**
 * Capabilities with which a start succeeds. Tests spread over this object and change one value, so
 * a refusal can be put down to that value alone.
 */
const offered = {
  artifactBindingsVersion: 1,
  handoffVersion: 2,
  dispatchVersion: 1,
  deviceStateVersion: 1,
  deviceStateReadVersion: 1,
  receivedAckVersion: 2,
  push: { signalPushVersion: 1 },
};
/**
 * A profile that lets the receiver start by itself: onboarding is complete, and the missing
 * `paused` counts as not paused. The fake login session tells accounts apart by `key` alone.
 */
const owner: ProfileView = {
  baseURL: 'https://service.example',
  key: 'key',
  spaceId: 'space',
  mode: 'self',
  deviceId: 'device',
  onboardingComplete: true,
  integration: { installed: true },
};

/** Prints what it is told to, and lives until it is asked to end. */
const obedient = `
  require('node:readline').createInterface({ input: channel }).on('line', (line) => {
    const { request, task } = JSON.parse(line);
    process.stdout.write(task + '\\n', () => channel.write(JSON.stringify({ request, error: '' }) + '\\n'));
  });
`;

type Answer = unknown;

/**
 * Builds a fresh receiver with its own fakes, so nothing carries over between tests. An empty
 * `program` stays empty, because the default replaces only undefined.
 */
function scene({ profile = {}, program = obedient }: { profile?: Partial<ProfileView>; program?: string } = {}) {
  const clock = heldClock();
  const bridge = scriptedBridge();
  const calls: string[] = [];
  const logged: string[] = [];
  const answers: Record<string, Answer> = {
    '/api/v1/capabilities': offered,
    '/api/v1/state': { delivery: { mode: 'cloud' } },
    '/api/v1/delivery-mode': { mode: 'local' },
    '/api/v1/account': { device: { enabled: true } },
  };
  // The dependencies below read these values at each use, through getters or closures. A test can
  // therefore switch the account, the network or the maintenance state while a start is already
  // running.
  const world = {
    profile: { ...owner, ...profile } as ProfileView | null,
    epoch: 0,
    busy: false,
    maintenance: false,
    connected: true,
    program,
    /** Runs before each answer of the service. */
    before: async (_endpoint: string) => {},
  };
  // Records the call and yields undefined; `void` drops the new length that push returns. The
  // variant below does the same for dependencies that are called without waiting.
  const note = (name: string) => async () => void calls.push(name);
  const noteNow = (name: string) => () => void calls.push(name);
  const deps: ReceiverDependencies = {
    account: {
      get profile() {
        return world.profile;
      },
      get epoch() {
        return world.epoch;
      },
      clearing: false,
      error: '',
    },
    loginSession: {
      get state() {
        return { connected: world.connected, rejected: false, revision: 0 };
      },
      isCurrent: (login) => login?.key === world.profile?.key,
      assert: () => {},
      reject: () => false,
    },
    // Leaves a gap between the request and the write, in which a test can change the account. A
    // changed epoch then rejects the update, so a late write cannot land in the profile of another
    // account. The change is applied to the profile as it is after the gap.
    async updateProfile(change, guard) {
      const { epoch } = world;
      await clock.settle();
      if (epoch !== world.epoch) throw new Failure('selected_service_or_space_changed');
      guard?.();
      world.profile = change(world.profile!);
    },
    requireProfile: () => world.profile!,
    gate: { busy: () => world.busy, callbacksBusy: () => false, quitting: () => false },
    async api(endpoint, data, signal): Promise<any> {
      calls.push(data === undefined ? endpoint : `${endpoint} ${JSON.stringify(data)}`);
      // A test can hold the request here. Both the abort signal and the answer are looked at
      // afterwards, so a stop during the wait rejects the request, and an answer that was
      // exchanged meanwhile is the one that counts.
      await world.before(endpoint);
      signal?.throwIfAborted();
      const answer = answers[endpoint];
      // An Error among the answers stands for a failed request; any other value is returned as the
      // response body.
      if (answer instanceof Error) throw answer;
      return answer;
    },
    maintenance: { interrupted: noteNow('interrupted'), check: note('check') },
    maintenanceActive: () => world.maintenance,
    officialService: () => false,
    // Undefined means that there is nothing to wait for. A start by tick then sets `starting`
    // before tick returns, and ticked() depends on that.
    searchPathKnown: () => undefined,
    runtimeSummary: async () => [],
    agentIntegration: note('openclaw'),
    currentReceivingAgents: () => ({ openClaw: true, instances: [] }),
    async deviceRoute(_caps, send) {
      await send('/api/v1/devices/bind', {});
      return { device: 'device' } as never;
    },
    bindings: async ({ pendingOnly }) => void calls.push(pendingOnly ? 'open bindings' : 'all bindings'),
    // Scripts the Bridge anew at each launch, so a changed `world.program` takes effect with the
    // next start and leaves a running process alone.
    async config() {
      calls.push('config');
      bridge.runs(world.program);
      return 'bridge.json';
    },
    version: () => '1.0.0',
    notifications: { start: note('start reminders'), stop: note('stop reminders'), prepare: note('prepare reminders') },
    collections: { start: note('collect'), stop: note('stop collecting') },
    host: createReceiverProcessHost({ binary: () => bridge.binary, environment: () => process.env, now: clock.now }),
    pauseDevice: note('pause device'),
    updateTray: () => {},
    notifyReceiverChanged: () => {},
    captureDomains: note('capture'),
    publishHistoryPreview: noteNow('history'),
    reviewsChanged: noteNow('reviews'),
    async log(_module, message) {
      logged.push(message);
    },
    notices: { permission: ({ name, status }) => void calls.push(`${name} ${status}`), doubt: noteNow('doubt') },
    signalReception: {
      reserveBridge: note('reserve push'),
      releaseBridge: noteNow('release push'),
      bridgeEvent: (status, source = '') => void calls.push(`push ${status} ${source}`),
    },
    reserveStart: () => () => {},
    now: clock.now,
    // Keeps chance out of the retry pauses, so that tests can expect exactly 1000, 2000 and 4000
    // ms.
    random: () => 0,
  };
  const receiver = createReceiverService(deps);
  // Ends the child process even when an expectation failed. With `false` the stop neither marks
  // the profile as paused nor reports the device as paused.
  onTestFinished(() => receiver.stop(false));
  return {
    receiver,
    deps,
    clock,
    bridge,
    answers,
    world,
    logged,
    /** What happened since the last look. */
    calls: () => calls.splice(0),
    // Answers whether a Bridge runs after one tick. When the tick starts nothing, `starting` is
    // null and the await ends at once; a start that rejects makes this reject too.
    async ticked() {
      receiver.tick();
      await receiver.starting;
      return receiver.bridge !== null;
    },
    /** The Bridge prints these lines. */
    async says(...records: ReceiverRecord[]) {
      // The obedient program prints the first argument as a line of its own output, so
      // confirmResolution serves here to put any record on the Bridge's output. The program
      // answers only after the line is written, which keeps the records in order.
      for (const record of records) await receiver.bridge!.confirmResolution(JSON.stringify(record), 'ack');
      await clock.settle();
    },
  };
}

// The order of the calls is the point: the service is settled before the configuration is written,
// and reminders and collecting begin only after that. Pending bindings are handled before the
// launch, all bindings after it.
test('a start settles the account with the service, then the Bridge runs until the user stops it', async () => {
  const { receiver, answers, calls, world, says } = scene({ profile: { paused: true, onboardingComplete: false } });
  answers['/api/v1/account'] = { device: { enabled: false } };
  const first = receiver.start();
  expect(receiver.starting).not.toBeNull();
  // The second call joins the start under way. Both get the same answer, and the list below holds
  // each step once.
  await expect(Promise.all([first, receiver.start()])).resolves.toEqual([{ running: true }, { running: true }]);
  expect(calls()).toEqual([
    '/api/v1/capabilities',
    'openclaw',
    '/api/v1/state',
    '/api/v1/delivery-mode {"action":"upgrade"}',
    '/api/v1/devices/bind {}',
    'open bindings',
    '/api/v1/account',
    '/api/v1/device-state {"enabled":true}',
    'prepare reminders',
    'config',
    'reserve push',
    'start reminders',
    'collect',
    'all bindings',
  ]);
  // The start by the user lifts the pause, completes the onboarding and stores the dispatch
  // version that the service offered.
  expect(world.profile).toMatchObject({ paused: false, onboardingComplete: true, dispatchVersion: 1 });
  await says({ module: 'codex', status: 'executing' });
  expect(receiver).toMatchObject({ bridgeBusy: true, pushState: 'connecting', runtimeError: '' });

  await receiver.stop();
  expect(receiver).toMatchObject({ bridge: null, bridgeBusy: false, stoppedByUser: true, runtimeError: '' });
  expect(world.profile!.paused).toBe(true);
  // The parts are stopped side by side, so the test asks only that these calls happened and not in
  // which order.
  expect(calls()).toEqual(
    expect.arrayContaining(['stop reminders', 'stop collecting', 'release push', 'pause device']),
  );
});

// Each row changes one capability. The required desktop version 1.0.1 is above the 1.0.0 that the
// scene reports, so that start is refused as well.
test.each<[object, string]>([
  [{ artifactBindingsVersion: 2 }, 'artifact_binding_upgrade_required'],
  [{ minimumDesktopVersion: '1.0.1' }, 'desktop_update_required'],
  [{ dispatchVersion: 2 }, 'unsupported_dispatch_version'],
])('with a service that offers %j, a start fails and receiving is paused', async (change, code) => {
  const { receiver, answers, world, ticked } = scene();
  answers['/api/v1/capabilities'] = { ...offered, ...change };
  await expect(receiver.start()).rejects.toThrow(code);
  expect(receiver.receivingFailure).toMatchObject({ state: 'error', error: code });
  expect(world.profile!.paused).toBe(true);
  // A tick must not repeat a start that the service refused: both the failure and the pause hold
  // it back until the user starts again.
  expect(await ticked()).toBe(false);
});

// One entry marked `unknown` among those in flight is enough to refuse the start. The second start
// gets past that step and fails at the launch instead.
test('deliveries whose outcome nobody knows, and a Bridge that is not there, pause as well', async () => {
  const { receiver, answers, bridge } = scene();
  answers['/api/v1/delivery-mode'] = { mode: 'migrating', inFlight: [{}, { unknown: true }] };
  await expect(receiver.start()).rejects.toThrow('migration_outcome_unknown');
  answers['/api/v1/delivery-mode'] = { mode: 'local' };
  // Without the execute bit the system refuses to run the file, although it is there and readable.
  chmodSync(bridge.binary, 0o600);
  await expect(receiver.start()).rejects.toThrow('receiver_start_failed');
});

// A start by the user may enable the device, and this permission outlives a failed attempt only
// until it has been used. The steps below use it up, then check that a later retry leaves the
// disabled device alone.
test('while the service is away, it is tried again by itself, without switching a disabled device on again', async () => {
  const { receiver, deps, answers, clock, ticked, calls } = scene();
  answers['/api/v1/account'] = { device: { enabled: false } };
  answers['/api/v1/capabilities'] = new Failure('', { status: 503 });
  await expect(receiver.start()).resolves.toEqual({ running: false, retrying: true });
  // The clock stands still, so the time of the next attempt can be compared exactly: one second
  // after the first failure.
  const firstRetry = { error: 'server_http_503', attempt: 1, nextRetryAt: clock.now() + 1000 };
  expect(receiver).toMatchObject({ startupRecovery: firstRetry, reconnecting: true });
  expect(await ticked()).toBe(false);
  expect(receiver.startupRecovery).toMatchObject(firstRetry);

  answers['/api/v1/capabilities'] = offered;
  // Lets the next attempt get past the device step and fail after it, which is how the permission
  // is spent without a Bridge running.
  const { config } = deps;
  deps.config = async () => {
    throw new TypeError('fetch failed');
  };
  await clock.advance(1000);
  expect(await ticked()).toBe(false);
  expect(calls()).toContain('/api/v1/device-state {"enabled":true}');
  // The second failure doubles the pause to 2000 ms, and `mayEnable` is now false because the
  // device has been enabled once.
  expect(receiver.startupRecovery).toMatchObject({ attempt: 2, nextRetryAt: clock.now() + 2000, mayEnable: false });

  deps.config = config;
  // The clock was hours ahead.
  await clock.advance(-8 * 3_600_000);
  // The planned time is now 2000 ms plus eight hours away, 28,802,000 ms in all. That is above the
  // 61,000 ms limit, so tick starts at once. The account still answers that the device is
  // disabled, and this time the start ends there.
  receiver.tick();
  await expect(receiver.starting).rejects.toThrow('device_disabled');
  await clock.settle();
  expect(receiver.runtimeError).toBe('device_disabled');
});

// While the login is unconfirmed, neither resume nor tick asks the service anything, hence the
// empty list of calls.
test('opened before there is a network, it starts once the login is confirmed', async () => {
  const { receiver, answers, clock, world, ticked, calls } = scene();
  world.connected = false;
  receiver.resume();
  expect(await ticked()).toBe(false);
  expect(calls()).toEqual([]);
  world.connected = true;
  // This code counts as a passing state and not as a refusal: the receiver plans a retry, and the
  // profile stays unpaused.
  answers['/api/v1/capabilities'] = new Failure('login_verification_required');
  expect(await ticked()).toBe(false);
  expect(receiver).toMatchObject({ receivingFailure: null, startupRecovery: { attempt: 1 } });
  expect(world.profile!.paused).toBeFalsy();
  answers['/api/v1/capabilities'] = offered;
  await clock.advance(2000);
  expect(await ticked()).toBe(true);
});

/**
 * The requests of a start in the order in which they are sent. The last one is sent only when the
 * account reports a disabled device, so the test below answers with one.
 */
const steps = ['capabilities', 'state', 'delivery-mode', 'devices/bind', 'account', 'device-state'];

// Holds the start at one request, exchanges the account meanwhile and then lets the answer
// through. The old start has to end as canceled, with no failure, no retry and no write to the new
// profile.
test.each(steps)('a change of account while a start waits for %s leaves nothing of it behind', async (step) => {
  const { receiver, answers, world, clock } = scene();
  answers['/api/v1/account'] = { device: { enabled: false } };
  let answer!: () => void;
  const held = new Promise<void>((done) => (answer = done));
  let asked = false;
  world.before = async (endpoint) => {
    if (endpoint !== `/api/v1/${step}`) return;
    asked = true;
    await held;
  };
  const start = receiver.start();
  // Waits until the request is really being held; an account changed earlier would test a
  // different moment.
  await expect.poll(() => asked).toBe(true);
  // Onboarding is left undefined so that a late write by the old start, which would set it to
  // true, shows up in the final comparison.
  world.profile = { ...owner, key: 'other', onboardingComplete: undefined };
  world.epoch++;
  answer();
  await expect(start).resolves.toEqual({ canceled: true });
  await clock.settle();
  expect(receiver).toMatchObject({ bridge: null, receivingFailure: null, runtimeError: '', startupRecovery: null });
  expect(world.profile).toEqual({ ...owner, key: 'other', onboardingComplete: undefined });
});

// Covers two ends that are not failures: a start canceled by stop, and a start refused because
// something else is busy.
test('a stop ends the start that is under way, and a refusal that passes is no failure', async () => {
  const { receiver, world, ticked, clock } = scene();
  const start = receiver.start();
  await receiver.stop();
  await expect(start).resolves.toEqual({ canceled: true });
  expect(receiver.stoppedByUser).toBe(true);
  // The stop stored `paused: true`, and tick does not start a paused profile.
  expect(await ticked()).toBe(false);

  world.profile = owner;
  world.busy = true;
  receiver.resume();
  // resume returns nothing to wait for, so the refused start is given time to end before the error
  // is read.
  await clock.settle();
  expect(receiver.runtimeError).toBe('');
  world.busy = false;
  expect(await ticked()).toBe(true);
});

// The search path never becomes known here. The start by the user is visible as `starting` but
// sends no request, and the stop has to end it through its abort signal, or this test would hang.
test('a start waits until the search path is known, and a stop for neither of them', async () => {
  const { receiver, deps, calls, clock } = scene();
  deps.searchPathKnown = () => new Promise(() => {});
  const start = receiver.start();
  await clock.settle();
  expect(receiver.starting).not.toBeNull();
  expect(calls()).toEqual([]);
  await receiver.stop(false);
  expect(await start).toEqual({ canceled: true });
});

// A start that the receiver makes by itself waits before it counts as started: `starting` stays
// null and only `startAhead` is set.
test('while a start of its own waits for the search path, agents can be changed and the user can stop it', async () => {
  const { receiver, deps, clock, ticked } = scene();
  let answer = () => {};
  deps.searchPathKnown = () => new Promise<void>((done) => (answer = done));
  expect(await ticked()).toBe(false);
  expect([receiver.starting, receiver.startAhead]).toEqual([null, true]);
  await receiver.stop();
  // The search path is still unknown at this point. `startAhead` turns false because the profile
  // is paused now, not because the wait has ended.
  expect(receiver.startAhead).toBe(false);
  // Ends the wait after the stop. The conditions are checked again at that moment, so no Bridge
  // may appear.
  answer();
  await clock.settle();
  expect([receiver.starting, receiver.bridge]).toEqual([null, null]);
});

const changing = 'connection_operation_in_progress';
/**
 * Carries a system error code as file operations do. The recovery shows the message without its
 * last part, while the user's own start gets a general code.
 */
const fullDisk = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });

// The same error is treated in two ways: a start by itself plans another attempt and leaves the
// profile unpaused, a start by the user rejects and pauses. The last two columns are the texts
// expected for each.
test.each([
  ['an agent', new Failure('available_agent_required'), 'available_agent_required', 'available_agent_required'],
  ['a change of one', new Failure(changing), changing, changing],
  ['room on the disk', fullDisk, 'ENOSPC: no space left on device', 'receiver_start_failed'],
])('a start of its own waits for %s, a start by the user says that there is none', async (_name, error, name, said) => {
  const { receiver, deps, world, clock, ticked } = scene();
  const { currentReceivingAgents } = deps;
  deps.currentReceivingAgents = () => Promise.reject(error);
  // Each failed attempt doubles the pause. The second advance reaches the planned time of the
  // third attempt, which then succeeds with the agents restored.
  for (const pause of [1000, 2000]) {
    expect(await ticked()).toBe(false);
    const nextRetryAt = clock.now() + pause;
    expect(receiver.startupRecovery).toMatchObject({ error: name, nextRetryAt });
    await clock.advance(pause);
  }
  expect(world.profile!.paused).toBeFalsy();
  deps.currentReceivingAgents = currentReceivingAgents;
  expect(await ticked()).toBe(true);

  await receiver.stop();
  deps.currentReceivingAgents = () => Promise.reject(error);
  await expect(receiver.start()).rejects.toThrow(said);
  expect(world.profile!.paused).toBe(true);
});

// The program kills itself on the first data it receives. An end by signal is retried with growing
// pauses and leaves `runtimeError` empty, because an error there would hold back each later tick.
test('a Bridge that was killed is started again, less eagerly each time, until one lives', async () => {
  const program = obedient + `channel.on('data', () => process.kill(process.pid, 'SIGKILL'));`;
  const { receiver, clock, ticked } = scene({ program });
  await receiver.start();
  // The request can fail because the process dies while handling it, so its rejection is
  // swallowed. The result is the time left until the next attempt.
  const killed = async () => {
    await receiver.bridge!.confirmResolution('{}', 'ack').catch(() => {});
    await expect.poll(() => receiver.bridge).toBeNull();
    expect(receiver.runtimeError).toBe('');
    return receiver.startupRecovery!.nextRetryAt - clock.now();
  };
  // The count has to survive a successful launch. If it began anew with each Bridge, the pauses
  // would stay at 1000 ms.
  for (const pause of [1000, 2000, 4000]) {
    expect(await killed()).toBe(pause);
    expect(await ticked()).toBe(false);
    await clock.advance(pause);
    expect(await ticked()).toBe(true);
  }
  // After a minute of life the Bridge counts as healthy again, and the next kill starts from the
  // first pause.
  await clock.advance(60_000);
  expect(await killed()).toBe(1000);
});

// An end with exit code 0 allows a new start at once, without moving the clock. Exit code 1 sets
// an error that keeps the receiver off.
test('a Bridge that ends well is started again, one that fails is not', async () => {
  const { receiver, world, ticked, says, calls, clock } = scene({ program: 'process.exit(0)' });
  expect(await ticked()).toBe(true);
  await expect.poll(() => receiver.bridge).toBeNull();
  // Takes effect with the next start. This Bridge obeys as usual but exits with code 1 as soon as
  // a request contains "fail" in quotes, which says() does not send.
  world.program = obedient + `channel.on('data', (text) => { if (/"fail"/.test(text)) process.exit(1); });`;
  expect(await ticked()).toBe(true);
  await says({ module: 'service', error: 'service_timeout' });
  expect(receiver.reconnecting).toBe(true);
  calls();
  await receiver.bridge!.confirmResolution('{}', 'fail').catch(() => {});
  await expect.poll(() => receiver.bridge).toBeNull();
  expect(receiver).toMatchObject({ runtimeError: 'receiver_exited_check_diagnostics', reconnecting: false });
  expect(calls().slice(-3)).toEqual(['release push', 'stop collecting', 'stop reminders']);
  // Even a long wait changes nothing: the error holds tick back, not a planned time.
  await clock.advance(100_000);
  expect(await ticked()).toBe(false);
});

// In the first row the launcher names an interpreter that does not exist, so the process cannot
// begin. In the others the Bridge prints a code to its error output and exits with 1, and that
// code becomes the error shown.
test.each([
  ['it cannot begin', 'receiver_exited_check_diagnostics', '#!/no/such/interpreter\n', ''],
  [
    'another one holds the lock',
    'bridge_already_running',
    '',
    `console.error('bridge_already_running'); process.exit(1)`,
  ],
  [
    'a newer version has been here',
    'unsupported_local_batch_version',
    '',
    `console.error('unsupported_local_batch_version'); process.exit(1)`,
  ],
])('a Bridge stays off when %s', async (_name, code, launcher, program) => {
  const { receiver, bridge, ticked } = scene({ program });
  if (launcher) writeFileSync(bridge.binary, launcher);
  // The start may be over before the process has failed, so the error is polled for and the result
  // of this tick is not compared.
  await ticked();
  await expect.poll(() => receiver.runtimeError).toBe(code);
  expect(await ticked()).toBe(false);
});

// The first loss carries an error and a retry attempt and only degrades push. The later one
// carries neither, and it ends the Bridge and pauses the profile.
test('push that is lost for good pauses receiving, one that returns does not', async () => {
  const { receiver, says, world, calls, clock } = scene();
  await receiver.start();
  await says({ module: 'push', status: 'connected' }, { module: 'service', status: 'healthy', stage: 'receive' });
  expect(receiver).toMatchObject({ pushState: 'connected', receiveEstablished: true });
  await says({ module: 'push', status: 'reconnecting', error: 'push_disconnected', retry_attempt: 2 });
  expect(receiver).toMatchObject({ pushState: 'degraded', reconnecting: true, runtimeError: '' });
  expect(receiver.pushHealth).toMatchObject({ error: 'push_disconnected', retryAttempt: 2 });
  await says({ module: 'push', status: 'connected' });
  expect(receiver).toMatchObject({ reconnecting: false, pushHealth: { retryAttempt: 0, nextRetryAt: null } });
  calls();

  // The Bridge may be stopped before it has answered, so a rejection here is expected.
  await says({ module: 'push', status: 'reconnecting' }).catch(() => {});
  await expect.poll(() => receiver.bridge).toBeNull();
  await clock.settle();
  expect(receiver.receivingFailure).toMatchObject({ target: 'push', error: 'push_disconnected' });
  expect(world.profile!.paused).toBe(true);
  // Each look empties the list, so the poll sees only new calls. The device is switched off at the
  // service as well, and that may come after the Bridge is gone.
  await expect.poll(calls).toContain('/api/v1/device-state {"enabled":false}');
  // A start by the user is what clears the failure; no retry is planned for it.
  await expect(receiver.start()).resolves.toEqual({ running: true });
  expect(receiver.receivingFailure).toBeNull();
});

// Three errors with three outcomes: that of an agent is only shown, a 503 of the service leads to
// reconnecting, and a 404 stops the Bridge and is kept as a failure.
test('a refusal of the service pauses with its code, an outage only reconnects, an agent alone blocks nothing', async () => {
  const { receiver, says, world, clock } = scene();
  await receiver.start();
  await says({ module: 'codex', error: 'runtime_gone' });
  expect(receiver.runtimeError).toBe('runtime_gone');
  world.profile = { ...world.profile!, runtimes: { one: { runtime: 'codex', enabled: true } } };
  await says({ module: 'service', error: 'server_http_503', stage: 'receive' });
  expect(receiver).toMatchObject({ runtimeError: '', reconnecting: true, receivingFailure: null });
  // The line comes from the agent's module but names the service as its target, and that makes its
  // 404 a refusal of the service.
  await says({ module: 'codex', target: 'service', error: 'server_http_404' }).catch(() => {});
  await expect.poll(() => receiver.bridge).toBeNull();
  await clock.settle();
  expect(receiver.receivingFailure).toMatchObject({ state: 'error', error: 'server_http_404' });
});

// One pass over many kinds of lines. The same approval request is sent twice with the same
// batch_id and must lead to one notice only.
test('what the Bridge reports on the side reaches whom it concerns', async () => {
  const { receiver, says, calls, logged } = scene();
  await receiver.start();
  calls();
  const batch_id = 'a'.repeat(64);
  const asks = { module: 'native-approval', runtime: 'claude-code', status: 'review', batch_id };
  await says(
    { module: 'signal-push', status: 'changed', source: 'gmail' },
    { module: 'push', status: 'connecting' },
    { module: 'browser-review', status: 'rounds_changed' },
    asks,
    asks,
    { ...asks, runtime: 'hermes', batch_id: 'b'.repeat(64) },
    { module: 'delivery', status: 'fail', error: 'reply_outcome_unknown' },
    { module: 'delivery', status: 'done' },
    { module: 'delivery', status: 'unconfirmed' },
    { module: 'history', status: 'changed' },
  );
  // Collecting may be started again between the lines, so those calls are left out and the order
  // of the rest can be compared.
  const side = calls().filter((call) => call !== 'collect');
  expect(side).toEqual([
    'push changed gmail',
    'push disconnected ',
    'reviews',

    'Claude Code review',
    'doubt',
    'capture',
    'history',
  ]);
  expect(logged.at(-1)).toBe('同一产物的回帖回执待核查，当前事件正在等待');
});

// An answer without `enabled` does not count as switched off. Only an explicit false stops the
// Bridge, pauses the profile and sets the error.
test('a device that was switched off elsewhere stops receiving, and says so', async () => {
  const { receiver, answers, world } = scene();
  await receiver.start();
  answers['/api/v1/device-state'] = { device: {} };
  await receiver.checkDevice();
  expect(receiver.bridge).not.toBeNull();
  answers['/api/v1/device-state'] = { device: { enabled: false } };
  await receiver.checkDevice();
  expect(receiver).toMatchObject({ bridge: null, runtimeError: 'device_disabled' });
  expect(world.profile!.paused).toBe(true);
});

// The checks come in a fixed order: a running receiver, then the agent of the review, then the
// push connection.
test('a review needs a receiver that hears of it at once, and an agent that receives', async () => {
  const { receiver, says } = scene();
  expect(receiver.reviewReceptionError({})).toBe('review_receiver_not_ready');
  await receiver.start();
  const codex = { work_context: { runtime: 'codex', instanceId: 'one', host: 'cli' } } as const;
  // Push is still connecting here, yet the agent is what gets reported, because the scene has no
  // codex agent that receives. A target without a work context passes on to the push check.
  expect(receiver.reviewReceptionError(codex)).toBe('review_agent_not_receiving');
  expect(receiver.reviewReceptionError({})).toBe('review_notifications_connecting');
  await says({ module: 'push', status: 'connected' });
  expect(receiver.reviewReceptionError({})).toBe('');
});
