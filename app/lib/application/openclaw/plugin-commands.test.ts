/*
 * Runs the plugin command dispatcher against stubbed services and a real operation coordinator.
 * Most stubs answer with a word of their own, so a result such as 'reply' shows which service a
 * call reached, and a refusal shows as its error message. The tests cover who may call, when a
 * waiting plugin is activated, how a native runtime's identity is settled, and how rule
 * observations behave beside other operations.
 */
import { expect, test, vi } from 'vitest';
import type { ProfileView } from '../../contracts/profile.js';
import { createOperationCoordinator, desktopOperationPolicy } from '../coordination/operation-coordinator.js';
import { createPluginCommands } from './plugin-commands.js';

/**
 * Matches the default owner in begin(), so a case changes just the field it is about.
 */
const envelope = { expectedService: 'https://s.example', expectedSpace: 'sp', installationId: 'i1' };
const proof = { runtime: 'codex', instanceId: 'c1', host: 'cli', conversationRef: 'thread', sessionRef: 's' } as const;
const codex = { runtime: 'codex', instanceId: 'c1', installationId: 'i1', enabled: true };

function begin(change: Partial<ProfileView> = {}) {
  // Reassigned by leave(), which lets a test change the profile while a call is under way.
  let owner = {
    baseURL: 'https://s.example',
    spaceId: 'sp',
    integration: { installed: true, installationId: 'i1' },
    ...change,
  };
  // Real rather than stubbed, since the last test depends on which operations the policy lets run
  // side by side.
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const answered = (name: string) => vi.fn(async (..._args: any[]): Promise<any> => name);
  // One object stands in for the integration, rules, artifacts and reviews at once, which works
  // because their method names do not clash.
  const asked = {
    origin: answered('origin'),
    reply: answered('reply'),
    register: answered('register'),
    plugin: answered('review'),
    connectionCheck: answered('check'),
    verifyNativeConnection: answered('verified'),
    query: answered('rules'),
    observe: answered('observed'),
    consume: answered('proof').mockResolvedValue(proof),
    record: vi.fn(),
    activate: vi.fn(async () => {}),
    running: vi.fn(() => false),
  };
  const { dispatch } = createPluginCommands({
    // The context keeps the owner of the moment of capture, while current() reads the variable
    // again. After leave() the two differ, as they would when a profile changes during a call.
    captureContext: () => ({ ...at, owner, current: () => owner }) as any,
    native: { consume: asked.consume, arguments: (_tool, { action, url }) => ({ action, url }) },
    integration: asked,
    activate: asked.activate,
    connectionCheck: asked.connectionCheck,
    verifyNativeConnection: asked.verifyNativeConnection,
    rules: asked,
    artifacts: asked,
    reviews: asked,
    record: (_context, event, details) => void asked.record(event, details),
    errorCode: (error) => (error as Error).message,
    changed() {},
    operations,
  });
  // The new owner is a fresh object, so a context captured earlier still holds the old one.
  return { ...asked, operations, dispatch, leave: (next: Partial<ProfileView>) => (owner = { ...owner, ...next }) };
}
/**
 * The scope and epoch every context here starts with; the callback test varies the epoch to pose
 * as another account.
 */
const at = { scope: 'a', epoch: 1, assertCurrent() {} };

test('hears the current installation of the current account only', async () => {
  // A profile whose installation has no id. A call without an id may then reach '/origin', but
  // diagnostics are refused, because they need an id that matches.
  const none = { integration: { installed: true } };
  // Reviews and connection checks on the OpenClaw endpoints need both a session and an agent; the
  // plain envelope has neither.
  const identified = { ...envelope, session: 's', agent: 'a' };
  // Profile changes, endpoint, body, then the answer or error expected. The fenced case sends no
  // service or space and still gets the reload error, which fixes the order of those two checks.
  // The id 'constructor' must not find an inherited property of the runtimes object. A disabled
  // runtime loses '/runtime/origin' but may still reply.
  const cases: [Partial<ProfileView>, string, unknown, string][] = [
    [{}, '/other', envelope, 'invalid_plugin_endpoint'],
    [{}, '/origin', [envelope], 'invalid_origin_request'],
    [{}, '/origin', { ...envelope, work_context: proof }, 'invalid_origin_request'],
    [{}, '/origin', { ...envelope, expectedSpace: 'other' }, 'selected_service_or_space_changed'],
    [{}, '/reply', { ...envelope, installationId: 'i0' }, 'openclaw_plugin_reload_required'],
    [{ integrationFence: true, ...none }, '/origin', { installationId: undefined }, 'openclaw_plugin_reload_required'],
    [none, '/origin', { ...envelope, installationId: undefined }, 'origin'],
    [none, '/plugin-diagnostics', { ...envelope, event: 'loaded' }, 'openclaw_plugin_reload_required'],
    [{}, '/plugin-diagnostics', { ...envelope, event: 'hook_requested' }, 'invalid_plugin_diagnostic'],
    [{}, '/origin', { ...envelope, action: 'review' }, 'current_openclaw_identity_unavailable'],
    [{}, '/origin', { ...identified, action: 'review' }, 'review'],
    [{}, '/reply', { ...identified, action: 'review_image' }, 'review'],
    [{}, '/origin', { ...identified, action: 'check_connection' }, 'check'],
    [{ openClawPaused: true }, '/origin', envelope, 'agent_access_paused'],
    [{ openClawPaused: true }, '/register', envelope, 'agent_access_paused'],
    [{ openClawPaused: true }, '/reply', envelope, 'reply'],
    [{ runtimes: { c1: codex } }, '/runtime/policy', { ...envelope, instanceId: 'c1' }, 'rules'],
    [
      { runtimes: { c1: codex } },
      '/runtime/policy',
      { ...envelope, instanceId: 'constructor' },
      'runtime_instance_unavailable',
    ],
    [
      { runtimes: { c1: { ...codex, enabled: false } } },
      '/runtime/origin',
      { ...envelope, instanceId: 'c1' },
      'runtime_instance_unavailable',
    ],
    [{ runtimes: { c1: { ...codex, enabled: false } } }, '/runtime/reply', { ...envelope, instanceId: 'c1' }, 'reply'],
  ];
  for (const [profile, endpoint, body, expected] of cases) {
    const answer = begin(profile).dispatch(endpoint, body);
    // A rejection becomes its message, so answers and refusals fit in one table; the second
    // argument names the failing case.
    expect(await answer.catch((error: Error) => error.message), `${endpoint} ${JSON.stringify(body)}`).toBe(expected);
  }
  // A paused account gets empty rules rather than an error, and the request is not recorded as a
  // hook request.
  const paused = begin({ openClawPaused: true });
  expect(await paused.dispatch('/policy', envelope)).toEqual({ text: '' });
  expect(paused.record).not.toHaveBeenCalled();
  const busy = begin();
  // A running integration blocks the policy endpoint, while '/origin' still gets its answer.
  busy.running.mockReturnValue(true);
  await expect(busy.dispatch('/policy', envelope)).rejects.toThrow('connection_operation_in_progress');
  expect(await busy.dispatch('/origin', envelope)).toBe('origin');
});

// The number in each row is how many activations the final, running report should cause.
test.for([
  ['activates a copy that waited for it', { reloadRequired: true }, 1],
  ['leaves an installation to be completed', { reloadRequired: true, installPersisted: true, enabled: false }, 0],
  ['changes nothing otherwise', {}, 0],
] as const)('a plugin that runs %s', async ([, state, times]) => {
  const { dispatch, activate } = begin({ integration: { installed: true, installationId: 'i1', ...state } });
  // Neither a failed hook nor a load report without the running flag proves that the plugin runs,
  // so no activation may follow from these two.
  await dispatch('/plugin-diagnostics', { ...envelope, event: 'hook_failed' });
  await dispatch('/plugin-diagnostics', { ...envelope, event: 'loaded' });
  expect(activate).not.toHaveBeenCalled();
  await dispatch('/plugin-diagnostics', { ...envelope, event: 'loaded', running: true });
  expect(activate).toHaveBeenCalledTimes(times);
});

test('takes the conversation of a native runtime from its proof, never from the call', async () => {
  const { dispatch, origin, consume, leave, verifyNativeConnection } = begin({ runtimes: { c1: codex } });
  // The forged session and agent must not reach the service: 'thread' and 'c1' from the proof take
  // their places below.
  const call = { ...envelope, instanceId: 'c1', action: 'bind', url: 'u', session: 'forged', agent: 'forged' };
  await dispatch('/runtime/origin', call);
  // The second argument is the callback that the artifact service would call once the registration
  // is verified; the test calls it by hand.
  const [input, onVerified] = origin.mock.lastCall!;
  expect(input).toEqual({
    action: 'bind',
    url: 'u',
    session: 'thread',
    agent: 'c1',
    work_context: proof,
    contract_version: 2,
  });
  await onVerified(at);
  expect(verifyNativeConnection).toHaveBeenCalledWith(at, {
    runtime: 'codex',
    connectionId: 'c1:cli',
    installationId: 'i1',
  });
  // Epoch 2 differs from the captured epoch 1, so the connection is not verified for it.
  await expect(onVerified({ ...at, epoch: 2 })).rejects.toThrow('selected_service_or_space_changed');

  // The manifest is replaced by an equal copy while the proof is being used up. Equal content is
  // not enough: the dispatcher compares the object itself.
  consume.mockImplementation(async () => {
    leave({ runtimes: { c1: { ...codex } } });
    return proof;
  });
  await expect(dispatch('/runtime/origin', call)).rejects.toThrow('selected_service_or_space_changed');
  consume.mockResolvedValue(proof);
  // The runtime stays enabled, but its cli connection is off, and the proof names cli as the host.
  leave({ runtimes: { c1: { ...codex, connections: { cli: { enabled: false } } } } });
  await expect(dispatch('/runtime/origin', call)).rejects.toThrow('agent_access_paused');
});

test('one chat at work never takes the rules from another', async () => {
  const { dispatch, operations, observe } = begin();
  // Holds the lease of another chat's call while eight observations arrive together; each must
  // still be answered.
  const bind = operations.acquire('origin');
  const answers = Array.from({ length: 8 }, () => dispatch('/policy-observed', envelope));
  expect(await Promise.all(answers)).toEqual(Array(8).fill('observed'));
  bind();
  // An error from the observation itself must come through without a second try: eight calls
  // before and this one make the nine counted below.
  observe.mockRejectedValueOnce(new Error('agent_rules_changed_reload'));
  await expect(dispatch('/policy-observed', envelope)).rejects.toThrow('agent_rules_changed_reload');
  expect(observe).toHaveBeenCalledTimes(9);
  // An account change is different from a chat at work: the observation is refused instead of
  // going on without a lease.
  const change = operations.acquire('account-connect');
  await expect(dispatch('/policy-observed', envelope)).rejects.toThrow('connection_operation_in_progress');
  change();
});
