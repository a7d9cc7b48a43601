import { expect, test, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import { Failure } from '../../contracts/failure.js';
import type { RuntimeManifest } from '../../contracts/profile.js';
import { createConnectionCheck, type CheckContext, type QueuedMessage } from './connection-check.js';

const thread = '0f0e0d0c-0000-4000-8000-000000000001';
const otherThread = '0f0e0d0c-0000-4000-8000-000000000002';

/** Somebody with a Codex, whose desktop application and command line are connected. */
function desktop() {
  const clock = heldClock();
  const manifest = (instanceId: string): RuntimeManifest => ({
    runtime: 'codex',
    instanceId,
    installationId: `of ${instanceId}`,
    connections: { cli: { enabled: true }, desktop: { enabled: true } },
  });
  const account = { scope: 'ann', epoch: 1, revision: 1, runtimes: { one: manifest('one') } };
  const capture = () => {
    const { scope, epoch, revision } = account;
    const assertCurrent = () => {
      if (account.scope !== scope) throw new Failure('selected_service_or_space_changed');
    };
    const current = () => {
      assertCurrent();
      return { runtimes: account.runtimes };
    };
    return { scope, epoch, revision, assertCurrent, current } as unknown as CheckContext;
  };
  const queueCodex = vi.fn(async (..._message: unknown[]): Promise<QueuedMessage> => ({ code: 0 }));
  const save = vi.fn(async () => {});
  const checks = createConnectionCheck({
    capture,
    queueCodex,
    save,
    now: clock.now,
    timers: clock.timers,
    prepare: async () => {},
    prepareOpenClaw: async () => {},
    changed: async () => {},
  });
  const connection = (kind: string, instance = 'one') => ({ runtime: 'codex', connectionId: `${instance}:${kind}` });
  return {
    clock,
    account,
    manifest,
    checks,
    queueCodex,
    save,
    connection,
    /** As the agent's plugin does. */
    confirm: (requestId: string | undefined, kind: string, session = thread) =>
      checks.confirm({ ...connection(kind), installationId: 'of one', requestId, session }),
  };
}

test('one call proves a command line, within ten minutes and for the latest check', async () => {
  const { checks, clock, confirm, connection, save } = desktop();
  const cli = connection('cli');
  const first = await checks.start(cli);
  const { testId, expiresAt } = await checks.start(cli);
  expect(expiresAt - clock.now()).toBe(600_000);
  for (const unknown of [first.testId, undefined]) {
    await expect(confirm(unknown, 'cli')).rejects.toThrow('runtime_test_unavailable');
  }
  await expect(confirm(testId, 'desktop')).rejects.toThrow('runtime_test_connection_mismatch');

  save.mockRejectedValueOnce(new Failure('storage_full'));
  await expect(confirm(testId, 'cli')).rejects.toThrow('storage_full');
  expect(await checks.status({ ...cli, testId })).toEqual({ status: 'pending' });
  expect(await confirm(testId, 'cli')).toEqual({ status: 'connection_verified' });
  expect(await checks.status({ ...cli, testId })).toEqual({ status: 'ok' });

  const late = await checks.start(cli);
  await clock.advance(600_000);
  await expect(confirm(late.testId, 'cli')).rejects.toThrow('runtime_test_unavailable');
  expect(clock.pending).toBe(0);
});

test("Codex's desktop application has to answer a message of ours, in the same conversation", async () => {
  const { checks, confirm, connection, queueCodex, save } = desktop();
  const { testId } = await checks.start(connection('desktop'));
  let accept!: (answer: QueuedMessage) => void;
  queueCodex.mockReturnValueOnce(new Promise((resolve) => (accept = resolve)));
  const call = confirm(testId, 'desktop');
  expect(await confirm(testId, 'desktop')).toEqual({ status: 'connection_test_submitting' });
  await expect(checks.start(connection('desktop'))).rejects.toThrow('connection_operation_in_progress');
  accept({ code: 0 });
  expect(await call).toEqual({ status: 'connection_test_queued' });
  expect(await checks.status({ ...connection('desktop'), testId })).toEqual({ status: 'pending', queued: true });
  expect(await confirm(testId, 'desktop')).toEqual({ status: 'connection_test_queued' });
  expect(queueCodex).toHaveBeenCalledOnce();

  const [, , session, text] = queueCodex.mock.lastCall!;
  expect(session).toBe(thread);
  const [echo = ''] = /[0-9a-f]{24}/.exec(String(text)) ?? [];
  await expect(confirm(echo, 'desktop', otherThread)).rejects.toThrow('runtime_test_connection_mismatch');
  expect(save).not.toHaveBeenCalled();
  expect(await confirm(echo, 'desktop')).toEqual({ status: 'connection_verified' });

  const refused = await checks.start(connection('desktop'));
  queueCodex.mockResolvedValueOnce({ code: 1 });
  await expect(confirm(refused.testId, 'desktop')).rejects.toThrow('codex_connection_message_failed');
  expect(await checks.status({ ...connection('desktop'), testId: refused.testId })).toEqual({
    status: 'error',
    error: 'codex_connection_message_failed',
  });
});

test('a check ends with its account, its installation and its connection, and there are never too many', async () => {
  const { account, checks, confirm, connection, manifest } = desktop();
  const cli = connection('cli');
  const { testId } = await checks.start(cli);
  account.runtimes = { one: { ...manifest('one'), installationId: 'renewed' } };
  await expect(confirm(testId, 'cli')).rejects.toThrow('runtime_instance_unavailable');
  await expect(checks.status({ ...cli, testId })).rejects.toThrow('runtime_test_unavailable');
  account.runtimes = { one: manifest('one') };
  account.revision += 1;
  await expect(confirm(testId, 'cli')).rejects.toThrow('runtime_test_unavailable');
  account.revision -= 1;
  checks.invalidate({ scope: 'ann' }, cli.connectionId);
  await expect(confirm(testId, 'cli')).rejects.toThrow('runtime_test_unavailable');

  const many = Array.from({ length: 33 }, (_, at) => `many${at}`);
  account.runtimes = Object.fromEntries(many.map((id) => [id, manifest(id)])) as typeof account.runtimes;
  const started = await Promise.allSettled(many.map((id) => checks.start(connection('cli', id))));
  expect(started.filter(({ status }) => status === 'fulfilled')).toHaveLength(32);
  checks.clear();
  await checks.start(connection('cli', 'many0'));
});
