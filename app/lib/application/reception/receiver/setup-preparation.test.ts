import { expect, test } from 'vitest';
import { heldClock } from '../../../../../test/support/clock.js';
import { Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import { createSetupPreparation } from './setup-preparation.js';

const codex = { runtime: 'codex' as const, ready: true };
const routing = { runtimeRoutingVersion: 1, runtimes: ['codex'] };

function scene(setting: {
  profile?: Partial<ProfileView>;
  source?: boolean;
  rows?: (typeof codex)[];
  caps?: Record<string, unknown>;
  rules?: string;
}) {
  const { source = true, rows = [], caps = {}, rules = 'Be kind.' } = setting;
  const clock = heldClock();
  const done: string[] = [];
  const world = { owner: { integration: { installed: true }, ...setting.profile } as ProfileView, revision: 0 };
  const assertCurrent = () => {};
  const gate = createSetupPreparation({
    captureContext: () => ({
      owner: world.owner,
      epoch: 0,
      revision: 0,
      scope: '',
      signal: undefined,
      assertCurrent,
      current: () => world.owner,
    }),
    async state() {
      done.push('state');
      return source ? { feishu_source: { status: 'ready' } } : {};
    },
    agents: async () => rows,
    capabilities: async () => caps,
    inspectOpenClaw: async (detect) => void done.push(detect ? 'detect' : 'inspect'),
    rules: async () => ({ providers: ['github'], rules: { github: rules } }),
    async savePrepared(_context, guard) {
      guard();
      done.push('save');
      world.owner = { ...world.owner, setupPrepared: true };
    },
    startReceiver: async () => void done.push('start'),
    status: () => ({ ready: true }) as never,
    receiverRevision: () => world.revision,
    canRun: () => !world.owner.setupPrepared,
    timers: clock.timers,
  });
  return { gate, done, world, clock };
}

test('the user completes the set-up and receives; otherwise it is only noted', async () => {
  const asked = scene({});
  await expect(asked.gate.execute()).resolves.toEqual({ ready: true });
  expect(asked.done).toEqual(['state', 'detect', 'save', 'start']);

  const paused = scene({
    profile: { openClawPaused: true, runtimes: { one: { runtime: 'codex', enabled: true } } },
    rows: [codex],
    caps: routing,
  });
  await expect(paused.gate.execute({ prepareOnly: true })).resolves.toEqual({ ready: true });
  expect(paused.done).toEqual(['state', 'save']);
});

test.each<[string, Parameters<typeof scene>[0]]>([
  ['source_required', { source: false }],
  ['available_agent_required', { profile: { openClawPaused: true } }],
  ['runtime_service_upgrade_required', { profile: { integration: undefined }, rows: [codex] }],
  ['agent_rules_empty', { rules: ' \n' }],
])('%s', async (code, setting) => {
  const { gate, done } = scene(setting);
  await expect(gate.execute()).rejects.toThrow(new Failure(code));
  expect(done).not.toContain('save');
});

test('it looks again every five minutes, until everything is there or the user starts or stops receiving', async () => {
  const { gate, done, world, clock } = scene({ rules: '' });
  await gate.reconcile();
  expect(done).toEqual([]);
  gate.start();
  await clock.advance(0);
  await clock.advance(300_000);
  expect(done).toEqual(['state', 'inspect', 'state', 'inspect']);
  await gate.stop();
  expect(clock.pending).toBe(0);

  const overtaken = scene({});
  const execution = overtaken.gate.execute({ prepareOnly: true });
  overtaken.world.revision++;
  await expect(execution).resolves.toEqual({ canceled: true });
  expect(overtaken.done).not.toContain('save');
  expect(world.owner.setupPrepared).toBeUndefined();
});
