import { createHash } from 'node:crypto';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { listenPluginSocket } from '../../lib/host/openclaw/plugin-socket.js';
import { toolDescription, toolWords } from '../../lib/host/runtimes/protocol/tool-words.js';

const source = import.meta.dirname;
const binding = 'ab'.repeat(16);
const conversation = { sessionId: 's1', agentId: 'main', messageChannel: 'chat', requesterSenderId: 'ann' };

type Reply = (input: any) => unknown;

/** A loaded copy of the plugin, and a desktop that answers as told. */
async function load({ version = 1, answers = {} }: { version?: number; answers?: Record<string, Reply> } = {}) {
  const folder = temporaryFolder();
  const file = join(folder, 'agent.sock');
  const seen: { path: string; input: any }[] = [];
  const server = await listenPluginSocket({
    directory: folder,
    file,
    endpoints: ['/origin', '/reply', '/policy', '/policy-observed', '/plugin-diagnostics'],
    async dispatch(path, input) {
      seen.push({ path, input });
      return answers[path]?.(input) ?? { ok: true };
    },
    safeError: (error) => (error as Error).message,
  });
  onTestFinished(() => void server.close());

  const plugin = join(folder, 'plugin');
  cpSync(source, plugin, { recursive: true });
  const connection = { version, socket: file, service: 'https://s.example', space: 'sp', installationId: 'i1' };
  writeFileSync(join(plugin, 'connection.json'), JSON.stringify(connection));
  const { default: entry } = await import(pathToFileURL(join(plugin, 'index.mjs')).href);
  const log: string[] = [];
  const hooks: Record<string, any> = {};
  const tools: Record<string, any> = {};
  const register = () =>
    entry.register({
      logger: { info: (line: string) => log.push(line), warn: (line: string) => log.push(`! ${line}`) },
      on: (event: string, handler: unknown) => (hooks[event] = handler),
      registerTool: (factory: unknown, { name }: { name: string }) => (tools[name] = factory),
    });
  register();
  return {
    /** As hosts do that keep the code, after another installation. */
    registerFor(installationId: string) {
      writeFileSync(join(plugin, 'connection.json'), JSON.stringify({ ...connection, installationId }));
      register();
    },
    log,
    seen,
    hooks,
    tools,
    reports: () => seen.filter(({ path }) => path === '/plugin-diagnostics').map(({ input }) => input),
    origin: (input: object, context: object = conversation) => tools.tavirn_origin(context).execute('call', input),
    reply: (input: object, context: object = conversation) => tools.tavirn_reply(context).execute('call', input),
    prompt: (context = {}) => hooks.before_prompt_build({}, context),
  };
}

test('binds for the conversation that the host names, and shows the agent only what it needs', async () => {
  const object = { provider: 'github', kind: 'pull_request', native_id: '7', title: 'Secret plan' };
  const answer = { contract_version: 2, binding_id: binding, status: 'verified', object, url: '', more: 1 };
  const { origin, seen } = await load({ answers: { '/origin': () => answer } });
  const { details, content } = await origin({ action: 'bind', url: 'https://a.example/1', session: 'forged' });
  expect(details).toEqual({
    contract_version: 2,
    binding_id: binding,
    status: 'verified',
    object: { provider: 'github', kind: 'pull_request', native_id: '7' },
  });
  expect(JSON.parse(content[0].text)).toEqual(details);
  expect(seen.at(-1)!.input).toEqual({
    action: 'bind',
    url: 'https://a.example/1',
    session: 's1',
    agent: 'main',
    contract_version: 2,
    original_sender: { version: 1, channel: 'chat', sender_id: 'ann' },
    expectedService: 'https://s.example',
    expectedSpace: 'sp',
    installationId: 'i1',
  });
});

test('refuses what it cannot vouch for', async () => {
  let answer: any;
  const { origin, reply, reports, seen } = await load({ answers: { '/origin': () => answer, '/reply': () => answer } });
  const large = (bytes: number) => 'x'.repeat(bytes - 2);
  const cases: [any, object, string][] = [
    [
      { contract_version: 2, binding_id: binding, status: 'pending' },
      { action: 'bind', url: 'u' },
      'artifact_binding_response_mismatch',
    ],
    [{ status: 'connection_test_queued' }, { action: 'check_connection', request_id: 't' }, 'runtime_test_unavailable'],
    [{ inviteUrl: 'i' }, { action: 'review' }, 'invalid_review_response'],
    [large(32_768), { action: 'review' }, 'invalid_review_response'],
    [large(32_769), { action: 'review' }, 'tavirn_response_too_large'],
  ];
  for (const [given, input, code] of cases) {
    answer = given;
    await expect(origin(input)).rejects.toThrow(code);
  }
  expect((await reply({ action: 'complete', batch_id: 'b' })).details).toBe(answer);

  const asked = seen.length;
  await expect(origin({ action: 'disable', binding_id: 'short' })).rejects.toThrow('invalid_origin_request');
  const stale = { ...conversation, assertInvocationCurrent: () => Promise.reject(new Error('replaced')) };
  await expect(origin({ action: 'bind', url: 'u' }, stale)).rejects.toThrow('replaced');
  const sandboxed = { ...conversation, sandboxed: true };
  await expect(reply({ action: 'complete' }, sandboxed)).rejects.toThrow('current_openclaw_identity_unavailable');
  expect(seen).toHaveLength(asked);
  await expect(origin({ action: 'disable' }, sandboxed)).rejects.toThrow('current_openclaw_identity_unavailable');
  await expect.poll(() => reports().at(-1)).toMatchObject({ event: 'tool_rejected', action: 'disable' });
});

test('the model reads the same of the tools as in other agents', async () => {
  const { tools } = await load();
  for (const tool of ['origin', 'reply'] as const) {
    const { description, parameters } = tools[`tavirn_${tool}`](conversation);
    expect(description).toContain(toolDescription(tool, ''));
    const { action, ...fields } = parameters.properties as Record<string, any>;
    expect(action.enum).toEqual(Object.keys(toolWords[tool].actions));
    const texts = Object.entries(fields).map(([name, about]) => [name, about.description]);
    expect(Object.fromEntries(texts)).toEqual(toolWords[tool].fields);
  }
});

test('adds the rules to a prompt, and never keeps it from being built', async () => {
  let policy: Reply = () => ({ revision: 3, fingerprint: 'f', text: 'Be kind.' });
  const { prompt, reports, log, seen } = await load({ answers: { '/policy': (input) => policy(input) } });
  expect(await prompt()).toEqual({ appendSystemContext: 'Be kind.' });
  expect(seen.at(-1)).toMatchObject({ path: '/policy-observed', input: { revision: 3, fingerprint: 'f' } });
  policy = () => ({ revision: 3, text: '' });
  expect(await prompt()).toBeUndefined();
  expect(seen.at(-1)!.input).not.toHaveProperty('fingerprint');

  policy = () => {
    throw new Error('connection_operation_in_progress');
  };
  expect(await prompt()).toBeUndefined();
  expect(log.at(-1)).toContain('"hook_deferred"');
  policy = () => new Promise(() => {});
  expect(await prompt()).toBeUndefined();
  await expect.poll(() => reports().slice(1)).toMatchObject([{ event: 'hook_failed', error: 'tavirn_policy_timeout' }]);
});

test('says that it runs only in a gateway that has started, and only for the code of this installation', async () => {
  const { reports, hooks, prompt, registerFor } = await load();
  await expect.poll(reports).toHaveLength(1);
  expect(reports()[0]).not.toHaveProperty('running');
  hooks.gateway_start();
  await expect.poll(reports).toHaveLength(2);
  expect(reports()[1]).toMatchObject({ event: 'loaded', running: true, installationId: 'i1' });

  registerFor('i2');
  hooks.gateway_start();
  await prompt();
  expect(reports().filter(({ running }) => running)).toHaveLength(1);
});

test('says that it runs until a desktop takes it, which may start later', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const said = { refused: 0, taken: 0 };
  const answer: Reply = ({ running }) => {
    if (running && said.refused === 2) said.taken++;
    else if (running) throw new Error(`refused ${++said.refused}`);
  };
  const { hooks, prompt } = await load({ answers: { '/plugin-diagnostics': answer } });
  hooks.gateway_start();
  const aMinuteLater = () => vi.runOnlyPendingTimers() && said;
  await expect.poll(aMinuteLater).toEqual({ refused: 2, taken: 1 });
  aMinuteLater();
  await prompt();
  expect(said.taken).toBe(1);
});

test('stays inert with a connection file that it does not know', async () => {
  const { log, hooks, tools } = await load({ version: 2 });
  expect({ log, hooks, tools }).toEqual({ log: ['! tavirn_connection_unavailable'], hooks: {}, tools: {} });
});

test('the update plan names the files as they are', () => {
  const read = (name: string) => readFileSync(join(source, name));
  const plan = JSON.parse(read('update-plan.json').toString());
  const hashes = Object.keys(plan.artifacts).map((name) => [
    name,
    createHash('sha256').update(read(name)).digest('hex'),
  ]);
  expect(plan.artifacts).toEqual(Object.fromEntries(hashes));
  expect(plan.version).toBe(JSON.parse(read('package.json').toString()).version);
});
