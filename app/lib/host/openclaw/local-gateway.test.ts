import { expect, test } from 'vitest';
import { startOpenClaw } from '../../../../test/support/agents/agents.js';
import { CommandError, runCommand, type RunCommand } from '../commands.js';
import { listensLocally } from './listening-process.js';
import { createLocalGatewayConnections } from './local-gateway.js';

test('lists the conversations of a real gateway, and sends a test message into one', async () => {
  const openclaw = await startOpenClaw();
  const id = await openclaw.open({ name: 'design' });
  const gateway = createLocalGatewayConnections({ binary: () => openclaw.launcher, environment: () => process.env });
  expect(await gateway.conversations()).toEqual([{ id, label: `agent:main:design · ${id}` }]);
  expect(await gateway.testMessage({ id }, 'test', 'Hello')).toEqual({ status: 'ok' });
  expect(await openclaw.transcript(id)).toMatchObject([{ id: 'tavirn-connection-test-test', message: 'Hello' }]);
  await expect(gateway.testMessage({ id: 'gone' }, 'test', 'Hello')).rejects.toThrow('original_session_not_found');

  await openclaw.fail({ command: 'gateway call agent', output: '{"runId":"other","status":"ok"}', idle: true });
  expect(await gateway.testMessage({ id }, 'again', 'Hello')).toMatchObject({ status: 'unknown' });

  await openclaw.fail({ command: 'gateway status', error: 'connect ECONNREFUSED', exit: 1 });
  await expect(gateway.inspect(openclaw.launcher)).rejects.toThrow('openclaw_local_gateway_required');

  // Without the usual tool.
  const missing: RunCommand = async (file, ...rest) => {
    if (file.endsWith('lsof')) throw new CommandError(file, { code: 'ENOENT' });
    return runCommand(file, ...rest);
  };
  const system = { run: missing, env: process.env };
  const { stdout } = await runCommand(openclaw.launcher, ['gateway', 'status', '--json'], {
    env: process.env,
    timeout: 10_000,
    maxOutput: 10_000,
  });
  const { gateway: { port }, service: { runtime: { pid } } } = JSON.parse(stdout); // prettier-ignore
  expect(await listensLocally(system, pid, port)).toBe(true);
  expect(await listensLocally(system, pid, port + 1)).toBe(false);
});

const status = { gateway: { port: 443 }, rpc: { ok: true }, service: { runtime: { pid: 70 } } };
const shared = (...pids: number[]) => ({ service: {}, port: { port: 443, listeners: pids.map((pid) => ({ pid })) } });

/** A gateway as OpenClaw and the system describe it. */
function described({
  report = {},
  address = 'n127.0.0.1:443',
  command = 'node /opt/openclaw/main.js',
  page = {},
}: {
  report?: object;
  address?: string;
  command?: string;
  page?: unknown;
}) {
  const run: RunCommand = async (file, args) => {
    const outputs: Record<string, string> = { '/bin/ps': `${command}\n`, '/usr/sbin/lsof': `p70\nf9\n${address}\n` };
    const answer = args[1] === 'status' ? { ...status, ...report } : page;
    return { stdout: outputs[file] ?? JSON.stringify(answer), stderr: '' };
  };
  return createLocalGatewayConnections({ binary: () => '/bin/openclaw', environment: () => ({}), run });
}

test.each([
  ['a usual one', {}, true],
  ['a secure address without a port', { report: { rpc: { ok: true, url: 'wss://localhost' } } }, true],
  ['another port', { report: { gateway: { port: 443, probeUrl: 'ws://localhost:444' } } }, false],
  ['another computer', { report: { rpc: { ok: true, url: 'ws://10.0.0.1:443' } } }, false],
  ['remote mode', { report: { config: { cli: { parsed: { gateway: { mode: 'remote' } } } } } }, false],
  ['one process with two listeners', { report: shared(70, 70) }, true],
  ['two processes', { report: shared(70, 71) }, false],
  ['a listener on the network alone', { address: 'n10.0.0.2:443' }, false],
  ['a program of its name', { command: '/usr/lib/openclaw-gateway' }, true],
  ['a program with a similar name', { command: '/usr/bin/myopenclaw' }, false],
])('%s', async (_name, gateway, accepted) => {
  const inspection = described(gateway).inspect('/bin/openclaw');
  if (accepted) await inspection;
  else await expect(inspection).rejects.toThrow('openclaw_local_gateway_required');
});

test('takes only a complete list, and of it what is surely one conversation of an agent', async () => {
  const row = (sessionId: string, key = 'agent:main:x') => ({ sessionId, key });
  const list = (sessions: unknown[], more = {}) =>
    described({ page: { sessions, count: sessions.length, ...more } }).conversations();
  const sessions = [row('a'), row('twice'), row('twice'), row('b', 'main'), row('c c'), null];
  expect(await list(sessions)).toEqual([{ id: 'a', label: 'agent:main:x · a' }]);
  expect(await list(Array.from({ length: 999 }, (_, index) => row(`s${index}`)))).toHaveLength(999);
  await expect(list(Array(1000).fill(row('a')))).rejects.toThrow('openclaw_session_list_incomplete');
  await expect(list([], { hasMore: true })).rejects.toThrow('openclaw_session_list_incomplete');
});
