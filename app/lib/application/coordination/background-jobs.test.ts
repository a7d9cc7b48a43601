/*
 * Checks when background work is allowed, that the account is read after its change, and which
 * changes prepare the set-up again. `setUp` joins the guards to a real operation coordinator and
 * one plain state object; the guards read that object at each call, so a test sets up a situation
 * by assigning to it. The last test needs no guards and calls the change listener directly.
 */
import { expect, it, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import type { ProfileView } from '../../contracts/profile.js';
import {
  backgroundJobs,
  createBackgroundGuards,
  createChangeReactions,
  type BackgroundGuards,
  type BackgroundJobsDependencies,
} from './background-jobs.js';
import { createBackgroundLifecycle } from './background-lifecycle.js';
import { createOperationCoordinator, desktopOperationPolicy } from './operation-coordinator.js';
import { createOperationLifecycle } from './operation-lifecycle.js';

/**
 * The starting point at which no guard holds anything back: a device, an installed integration and
 * no pause. Each situation below alters one thing.
 */
const profile: ProfileView = {
  baseURL: 'https://service.test',
  key: 'key',
  spaceId: 'space',
  mode: 'self',
  deviceId: 'device',
  integration: { installed: true },
};

function setUp() {
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const state = {
    profile: profile as ProfileView | null,
    error: '',
    clearing: false,
    connected: true,
    signingIn: false,
    maintenance: false,
    quitRequested: false,
  };
  const guards = createBackgroundGuards({
    account: state,
    loginSession: {
      // A getter, so that a later change of `connected` reaches the guards.
      get state() {
        return { connected: state.connected, rejected: false, revision: 1 };
      },
    },
    operations,
    signingIn: () => state.signingIn,
    maintenanceActive: () => state.maintenance,
    quitRequested: () => state.quitRequested,
    changeScope: () => 'scope',
    platform: 'darwin',
  });
  return { operations, state, guards };
}

it('refreshes the account as soon as its change has ended', async () => {
  const { operations, guards } = setUp();
  const clock = heldClock();
  const read = vi.fn();
  const idle = { run: async () => {} };
  // The cast leaves out dependencies that this test doesn't look at; `read` is the one that
  // counts.
  const background = createBackgroundLifecycle({
    jobs: backgroundJobs({
      guards,
      accountOverview: { refresh: read },
      statusProbes: { refresh: idle.run },
      dataMaintenance: { capture: idle.run, cleanupRoutes: idle.run },
      notificationSettings: { prepare: idle.run },
    } as unknown as BackgroundJobsDependencies),
    services: [],
    scope: () => 'scope',
    timers: clock.timers,
  });
  const lifecycle = createOperationLifecycle({
    operations,
    authorization: { drain: idle.run },
    background,
    receiver: { stop: idle.run },
    writers: idle.run,
    canResume: () => true,
    resume: background.start,
  });
  // Reserving and preparing the operation come first; calling the reservation ends it, and the
  // background may then resume.
  const connect = lifecycle.reserve('account-connect');
  await connect.prepare();
  connect();
  await clock.settle();
  // Exactly once: the immediate run happens after the change, and no further one follows within
  // the settled time.
  expect(read).toHaveBeenCalledOnce();
  await background.stop();
});

/**
 * `held` names an operation to acquire; the other members overwrite the state.
 */
type Situation = Partial<ReturnType<typeof setUp>['state']> & { held?: string };

it.each<[Situation, (keyof BackgroundGuards)[]]>([
  [{}, []],
  [{ connected: false }, ['canReadAccount', 'canPrepareNotifications', 'canReadDeviceNotifications', ...service()]],
  [{ quitRequested: true }, ['canPrepareNotifications', 'canReadDeviceNotifications', ...service()]],
  [{ maintenance: true }, ['canProbe', ...service()]],
  [{ clearing: true }, ['canProbe', ...service()]],
  [{ signingIn: true }, ['canProbe']],
  [{ profile: { ...profile, paused: true } }, ['canReadDeviceNotifications', 'receptionScope']],
  [{ profile: { ...profile, integration: undefined } }, ['canPrepareSetup']],
  [{ held: 'origin' }, ['canAuthorizePlatforms', 'canPrepareSetup']],
  [
    { held: 'configuration' },
    ['canReadAccount', 'canPrepareNotifications', 'canReadDeviceNotifications', ...service()],
  ],
])('in the situation %j, keeps back %j', ({ held, ...situation }, keptBack) => {
  const { operations, state, guards } = setUp();
  Object.assign(state, situation);
  if (held) operations.acquire(held);
  // An empty `receptionScope` is falsy and so counts as kept back, just like a guard that returns
  // false.
  const found = Object.entries(guards).filter(([, allowed]) => !allowed());
  expect(found.map(([name]) => name).sort()).toEqual([...keptBack].sort());
});

/**
 * The guards that rest on the account being ready for service. It is a function declaration
 * because the table above uses it before this point, where a constant would not be set yet.
 */
function service(): (keyof BackgroundGuards)[] {
  return ['canMaintainData', 'canAuthorizePlatforms', 'canPrepareSetup', 'receptionScope'];
}

it('prepares the set-up again only when the agents have changed', () => {
  // Changed in place further down, so the next snapshot shows the new value.
  const runtimes = [{ runtime: 'codex' as const, ready: false, enabled: true }];
  // Rejects on purpose: the listener must absorb it, or the test run would report an unhandled
  // rejection.
  const reconcile = vi.fn(() => Promise.reject(new Error('source_required')));
  const refresh = vi.fn();
  const react = createChangeReactions({
    account: { profile },
    changeScope: () => 'scope',
    statusProbes: { snapshot: () => ({ runtimes }) },
    signalReception: { refresh },
    forgetSignalCapabilities: () => {},
    setupPreparation: { reconcile },
  });
  react({ type: 'agents.changed' });
  react({ type: 'agents.changed' });
  // The first message always counts as news, as nothing was seen before; the second shows the same
  // agents and is ignored.
  expect(reconcile).toHaveBeenCalledTimes(1);
  runtimes[0]!.ready = true;
  react({ type: 'agents.changed' });
  expect(reconcile).toHaveBeenCalledTimes(2);
  // A change of agents concerns the set-up alone and leaves signal reception as it is.
  expect(refresh).not.toHaveBeenCalled();
  react({ type: 'connections.changed' });
  // Changed connections ask for catching up, which the argument `true` carries.
  expect(refresh).toHaveBeenCalledWith(true);
});
