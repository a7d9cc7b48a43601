import { expect, test, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { Manifest, ProfileView, RuntimeManifest } from '../../contracts/profile.js';
import { connectionAllows, connectionId } from '../../domain/runtimes/agent-connections.js';
import { createOperationCoordinator, desktopOperationPolicy } from '../coordination/operation-coordinator.js';
import { createOperationLifecycle } from '../coordination/operation-lifecycle.js';
import { createAgentAccess, type Dependencies } from './agent-access.js';

const codex: RuntimeManifest = {
  runtime: 'codex',
  instanceId: 'one',
  installationId: 'installation',
  enabled: true,
  connections: { cli: { enabled: true } },
};

/** A desktop whose receiver runs, with a Codex that may receive. */
function desktop({ runtimes = { one: codex } } = {}) {
  const clock = heldClock();
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const calls: string[] = [];
  const state = { quitting: false, ready: true };
  const account = {
    epoch: 1,
    profile: { baseURL: 'https://a.b', key: 'k', spaceId: 's', mode: 'self', deviceId: 'd', runtimes } as ProfileView,
    session: { isCurrent: () => true },
    require: () => account.profile,
    async update(change: (profile: ProfileView) => ProfileView, guard?: () => void) {
      guard?.();
      account.profile = change(account.profile);
    },
  };
  const receiver = {
    bridge: {} as object | null,
    bridgeBusy: false,
    routes: { openClaw: false, instances: ['one'] },
    starting: null as object | null,
    stopping: false,
    startupRecovery: null,
    receivingFailure: null,
    runtimeError: '',
    deviceCapabilities: { runtimeRoutingVersion: 1, runtimes: ['codex'] },
    reportError: (code: string) => void (receiver.runtimeError = code),
    start: vi.fn(async (manual: boolean) => {
      calls.push(`start ${manual}`);
      receiver.bridge = {};
      receiver.routes = await access.receiving(receiver.deviceCapabilities);
    }),
    async stop(remember: boolean) {
      calls.push(`stop ${remember}`);
      receiver.bridge = null;
      if (remember) account.profile = { ...account.profile, paused: true };
    },
  };
  const lifecycle = createOperationLifecycle({
    operations,
    authorization: { drain: async () => {} },
    background: { stop: async () => {} },
    receiver: { stop: () => receiver.stop(false) },
    writers: async () => {},
    resume: () => {},
    canResume: () => true,
  });
  const row = ({ runtime, instanceId, enabled }: Manifest) =>
    ({ runtime, instanceId, enabled, ready: state.ready }) as RuntimeRow;
  const access = createAgentAccess({
    account: account as unknown as Dependencies['account'],
    operations,
    lifecycle,
    receiver,
    writers: async () => void calls.push('writers'),
    quitting: () => state.quitting,
    receiverChanged: () => {},
    log: async () => {},
    timers: clock.timers,
    probe: { detect: async () => ({ path: '/bin/openclaw', version: 'v'.repeat(300) }) },
    openclaw: { health: () => null, operation: () => null },
    runtimeSummary: async (runtimes) => Object.values(runtimes ?? {}).map(row),
  });
  const { epoch } = account;
  const context = {
    epoch,
    assertCurrent() {
      if (account.epoch !== epoch) throw new Failure('selected_service_or_space_changed');
    },
  };
  return { clock, operations, calls, state, account, receiver, access, context };
}

const busy = 'connection_operation_in_progress';
const native = { runtime: 'codex', connectionId: connectionId('one', 'cli'), installationId: 'installation' };

test('switching off the only agent that receives stops receiving for good', async () => {
  const { access, account, calls } = desktop();
  await access.setAccess(account.profile, { runtime: 'codex', enabled: false });
  expect(account.profile.runtimes!.one!.enabled).toBe(false);
  expect(calls).toEqual(['stop false', 'stop true']);

  await access.setAccess(account.profile, { runtime: 'codex', enabled: true });
  expect(account.profile.runtimes!.one!.enabled).toBe(true);
  expect(calls).toHaveLength(2);
});

test.each([
  [{ runtime: 'codex', enabled: 'yes' }, 'invalid_runtime_action'],
  [{ runtime: 'constructor', enabled: true }, 'invalid_runtime_action'],
  [{ runtime: 'hermes', enabled: true }, 'runtime_instance_unavailable'],
  [{ runtime: 'openclaw', enabled: true }, 'runtime_instance_unavailable'],
])('refuses the switch %j', async (input, code) => {
  const { access, account, receiver, calls } = desktop();
  await expect(access.setAccess(account.profile, input)).rejects.toThrow(code);
  receiver.starting = {};
  await expect(access.setAccess(account.profile, { runtime: 'codex', enabled: true })).rejects.toThrow(busy);
  expect(calls).toEqual([]);
});

test('a change stops the receiver, and restarts it even when it fails', async () => {
  const { access, receiver, calls, context, operations } = desktop();
  const failing = access.runChange(context, 'install', () => {
    calls.push('task');
    expect(receiver.bridge).toBeNull();
    throw new Failure('runtime_plugin_name_conflict');
  });
  await expect(failing).rejects.toThrow('runtime_plugin_name_conflict');
  expect(calls).toEqual(['stop false', 'task', 'start false']);

  calls.length = 0;
  await access.runChange(context, 'rename', () => {});
  expect(calls).toEqual([]);

  const write = operations.acquire('agent-access');
  await expect(access.runChange(context, 'toggle', () => {})).rejects.toThrow(busy);
  write();
});

test('a receiver that does not start again is a problem of its own, not of the change', async () => {
  const { access, receiver, context } = desktop();
  receiver.start.mockRejectedValue(new Failure('service_network_unavailable'));
  await expect(access.runChange(context, 'install', () => 'installed')).resolves.toBe('installed');
  expect(receiver.runtimeError).toBe('receiver_start_failed');
});

test('agents bind and answer while a plugin is downloaded and the receiver stops, but not while it is installed', async () => {
  const { access, operations, receiver, context, calls, clock } = desktop();
  const plugin = await access.reserveIntegration(context);
  expect(access.updateBlocked).toBe(true);
  operations.acquire('origin')();

  const reply = operations.acquire('reply');
  const paused = plugin.pause();
  await clock.settle();
  expect(calls).toEqual(['stop false']);
  expect(() => operations.acquire('preferences-write')).toThrow(busy);
  reply();
  await paused;
  expect(calls).toEqual(['stop false', 'writers']);
  expect(() => operations.acquire('origin')).toThrow(busy);

  plugin.release();
  expect(receiver.start).toHaveBeenCalledWith(false);
  operations.acquire('origin')();
});

test('plugin work waits its turn until the account changes or the application quits', async () => {
  const { access, account, context, clock, state } = desktop();
  const first = await access.reserveIntegration(context);
  const second = access.reserveIntegration(context);
  await clock.advance(10_000);
  first.release();
  await clock.advance(150);
  const reservation = await second;

  const third = access.reserveIntegration(context);
  third.catch(() => {});
  account.epoch++;
  await clock.advance(150);
  await expect(third).rejects.toThrow('selected_service_or_space_changed');

  state.quitting = true;
  await expect(access.reserveIntegration(context)).rejects.toThrow('application_is_quitting');
  reservation.release();
});

test('a connection that proves itself reaches the running receiver once, when nobody is at work', async () => {
  const { access, account, receiver, context, calls, operations } = desktop();
  const binding = operations.acquire('origin');
  await expect(access.verifyNativeConnection(context, native)).resolves.toBe(true);
  expect(connectionAllows(account.profile.runtimes!.one!, 'cli')).toBe(true);
  await access.refreshVerifiedRoutes();
  binding();
  receiver.bridgeBusy = true;
  await access.refreshVerifiedRoutes();
  expect(calls).toEqual([]);

  receiver.bridgeBusy = false;
  await access.refreshVerifiedRoutes();
  await access.refreshVerifiedRoutes();
  expect(calls).toEqual(['stop false', 'start false']);
  await expect(access.verifyNativeConnection(context, native)).resolves.toBe(false);
});

test('an agent that is closed just after it proved itself stops nothing for good', async () => {
  const { access, account, state, context, calls } = desktop();
  await access.verifyNativeConnection(context, native);
  state.ready = false;
  await access.refreshVerifiedRoutes();
  expect(calls).toEqual(['stop false', 'start false']);
  expect(account.profile.paused).toBeUndefined();
});

test('an agent that was closed when the receiver started reaches it when it is back', async () => {
  const known = { ...codex, connections: { cli: { enabled: true, verified: true } } };
  const { access, receiver, calls, context } = desktop({ runtimes: { one: known } });
  const row = { runtime: 'codex', instanceId: 'one', enabled: true, ready: false } as RuntimeRow;
  receiver.routes = { openClaw: true, instances: [] };
  access.noticeReady([row]);
  await access.refreshVerifiedRoutes();
  expect(calls).toEqual([]);

  const back = ['stop false', 'start false'];
  for (let looks = 0; looks < 2; looks++) {
    access.noticeReady([{ ...row, ready: true }]);
    await access.refreshVerifiedRoutes();
    expect(calls).toEqual(back);
  }

  // Its next binding tells sooner than the regular look.
  receiver.routes = { openClaw: true, instances: [] };
  await access.verifyNativeConnection(context, native);
  await access.refreshVerifiedRoutes();
  expect(calls).toEqual([...back, ...back]);
});

test.each([
  ['of another installation', {}, { ...native, installationId: 'other' }],
  ['that is paused', { cli: { enabled: false } }, native],
])('verifies no connection %s', async (_name, connections, input) => {
  const runtimes = { one: { ...codex, connections: { ...codex.connections, ...connections } } };
  const { access, context } = desktop({ runtimes });
  await expect(access.verifyNativeConnection(context, input)).rejects.toThrow('runtime_instance_unavailable');
});

test('remembers the OpenClaw that it found, with the beginning of a long version', async () => {
  const { access, account } = desktop();
  await access.detect();
  expect(access.binary).toBe('/bin/openclaw');
  expect(account.profile).toMatchObject({ agent: '/bin/openclaw', agentVersion: 'v'.repeat(200) });
});
