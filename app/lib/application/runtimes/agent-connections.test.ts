import { expect, test, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { ProfileView, RuntimeManifest } from '../../contracts/profile.js';
import type { TestStatus } from '../../contracts/runtimes/connections.js';
import type { NativeContext } from '../../contracts/runtimes/installation.js';
import { createAgentConnections } from './agent-connections.js';
import type { ConnectionsContext } from './connection-sources.js';
import { createNativeConnections } from './native-connections.js';

const codex: RuntimeManifest = { runtime: 'codex', instanceId: 'one', installationId: 'first', enabled: true };
const conversation = { id: 'garden', label: 'garden', context: {} as NativeContext };

/** A Codex that was installed before there were connections, and has been used in both ways. */
function desktop() {
  const clock = heldClock();
  const account = {
    owner: { runtimes: { one: codex } } as unknown as ProfileView,
    update: async (change: (owner: ProfileView) => ProfileView) => void (account.owner = change(account.owner)),
  };
  const context = {
    scope: 'ann',
    epoch: 1,
    revision: 1,
    assertCurrent() {},
    current: () => account.owner,
  } as unknown as ConnectionsContext;
  const test = vi.fn(async (): Promise<TestStatus> => ({ status: 'ok' }));
  const verified = vi.fn(async () => true);
  const native = createNativeConnections({
    account,
    test,
    scan: async () => [],
    conversations: async () => [conversation],
    install: async () => {},
    access: { runChange: async (_context, _action, task) => task(), verifyNativeConnection: verified },
    summary: async () => [{ hosts: { cli: 3, desktop: 1 }, error: '' } as unknown as RuntimeRow],
  });
  const { now, timers } = clock;
  const capture = () => context;
  const connections = createAgentConnections({
    capture,
    native,
    openClaw: native,
    changed: async () => {},
    now,
    timers,
  });
  const ask = (action: string, fields: object = {}): Promise<any> =>
    connections.execute({ runtime: 'codex', action, connectionId: 'one:cli', ...fields });
  return { clock, account, ask, test, verified };
}

test('what is done to one connection leaves the others of an older installation receiving', async () => {
  const { ask } = desktop();
  await ask('rename', { name: ` ${'x'.repeat(100)} ` });
  await ask('toggle-connection', { enabled: false });
  expect(await ask('list')).toMatchObject([
    { kind: 'cli', name: 'x'.repeat(100), enabled: false, ready: false },
    { kind: 'desktop', enabled: true, ready: true },
  ]);
  await ask('remove-connection');
  expect(await ask('list')).toMatchObject([{ kind: 'desktop', ready: true }]);
});

test.each([
  ['rename', { name: '  ' }, 'runtime_connection_name_required'],
  ['rename', { name: 'x'.repeat(101) }, 'runtime_connection_name_required'],
  ['toggle-connection', { enabled: 'yes' }, 'invalid_runtime_action'],
  ['toggle-connection', { enabled: true, connectionId: 'one:web' }, 'runtime_instance_unavailable'],
  ['add', { candidateId: 'gone' }, 'runtime_candidate_unavailable'],
  ['test-message', { conversationId: 'closed' }, 'original_session_not_found'],
  ['test-status', { testId: 'unknown' }, 'runtime_test_unavailable'],
  ['list', { runtime: 'constructor' }, 'invalid_runtime_action'],
])('%s with %j fails', async (action, fields, code) => {
  await expect(desktop().ask(action, fields)).rejects.toThrow(code);
});

test('a test message verifies the connection only with an answer, and in time', async () => {
  const { ask, clock, test: send, verified } = desktop();
  let answer!: (result: TestStatus) => void;
  const start = async () => {
    send.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
    return (await ask('test-message', { conversationId: 'garden' })) as { testId: string };
  };
  const late = await start();
  await expect(ask('test-message', { conversationId: 'garden' })).rejects.toThrow('connection_operation_in_progress');
  await expect(ask('remove-connection')).rejects.toThrow('connection_operation_in_progress');
  expect(await ask('test-status', late)).toEqual({ status: 'pending' });
  await clock.advance(600_000);
  answer({ status: 'ok' });
  await clock.settle();
  await expect(ask('test-status', late)).rejects.toThrow('runtime_test_unavailable');
  expect(verified).not.toHaveBeenCalled();

  const unanswered = await start();
  answer({ status: 'unknown', error: 'execution_outcome_unknown' });
  await clock.settle();
  expect(await ask('test-status', unanswered)).toEqual({ status: 'unknown', error: 'execution_outcome_unknown' });
  expect(verified).not.toHaveBeenCalled();

  send.mockRejectedValueOnce(new Failure('runtime_busy')).mockRejectedValueOnce(new Error('spawn /home/ann: EPERM'));
  for (const error of ['runtime_busy', 'runtime_test_unavailable']) {
    const failed = await ask('test-message', { conversationId: 'garden' });
    await clock.settle();
    expect(await ask('test-status', failed)).toEqual({ status: 'error', error });
  }
});
