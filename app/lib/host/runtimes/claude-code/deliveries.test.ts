import { chmodSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { change } from '../../../../../service/agents/files.js';
import type { Scenario, Turn } from '../../../../../service/agents/script.js';
import { claudeInstallation } from '../../../../../test/support/agents/installations.js';
import { executable } from '../../../../../test/support/executables.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { codeOf } from '../../../contracts/failure.js';
import type { ExecutionRecord, SessionRecord } from '../../../contracts/runtimes/installation.js';
import { createRuntimeDriver } from '../driver/driver.js';
import { sessionFile } from '../protocol/connection.js';
import { executionFile } from '../protocol/executions.js';
import { changePrivate, readPrivate } from '../protocol/private-files.js';
import { birthOf } from '../protocol/processes.js';
import { claudeDesktop } from './desktop.js';
import { followOpened } from './running.js';

/** A conversation that has said something, and deliveries into it. */
async function begin({ desktop = false, open = false, settings = {}, script = [] as Scenario[] } = {}) {
  const installation = await claudeInstallation();
  const manifest = await installation.install();
  const { claude, home } = installation;
  await change(claude.files.settings, (given: object | undefined) => ({ ...given, ...settings }));
  if (script.length) await claude.setScript(script);
  const conversation = await claude.open({ desktop });
  await conversation.say('Hello');
  if (!open && !desktop) await conversation.close();
  const { instanceId, profile } = manifest;
  const { id } = conversation;
  const host = desktop ? 'desktop' : 'cli';
  const context = { runtime: 'claude-code', instanceId, profile, host, conversationRef: id, sessionRef: id } as const;
  const environment = {
    PATH: `${process.env.PATH}:${dirname(manifest.binary!)}`,
    HOME: home,
    DESKTOP_RUN_SCRIPT: '1',
    CLAUDE_CODE_ENTRYPOINT: 'claude-desktop',
  };
  const driver = createRuntimeDriver({ environment: () => environment, now: Date.now, wait: pause });
  const state = () => driver.checkRuntime(manifest, context).then(() => 'ready', codeOf);
  const order = (reference: string, message = 'Feedback') => ({ context, reference: reference.repeat(64), message });
  return {
    ...installation,
    manifest,
    conversation,
    context,
    driver,
    state,
    order,
    send: (reference: string, message?: string) => driver.send(manifest, order(reference, message)),
    async outcome(reference: string) {
      let answer = await driver.observe(manifest, order(reference));
      while (answer.status === 'pending') answer = await driver.observe(manifest, order(reference));
      return answer;
    },
    heardMessages: () =>
      claude
        .transcript(id)
        .slice(1)
        .map(({ message }) => message),
  };
}

test.each([
  ['its terminal is closed', false, 'Feedback'],
  ['its terminal is open', true, expect.stringMatching(/a{64}\nFeedback$/)],
])('a message arrives once, however often it is sent, when %s', async (_name, open, heard) => {
  const begun = await begin({ open });
  const { driver, manifest, context, order, send, outcome, heardMessages, conversation, claude, state } = begun;
  await change(claude.files.state, (given: object | undefined) => ({ ...given, verbose: true }));
  expect(await driver.checkRuntime(manifest, context)).toMatchObject({ context });
  expect(await driver.observe(manifest, order('a'))).toMatchObject({ status: 'unknown' });

  const answers = await Promise.all([send('a'), send('a'), send('a')]);
  expect(answers.every(({ status }) => ['pending', 'ok'].includes(status))).toBe(true);
  expect(await outcome('a')).toEqual({ status: 'ok' });
  expect(await send('a')).toEqual({ status: 'ok' });
  expect(heardMessages()).toEqual([heard]);
  await expect.poll(state).toBe('ready');
  expect(await driver.runRuntime(manifest, context, 'test', 'Are you there?')).toEqual({ status: 'ok' });

  // Killed, it leaves traces of an open terminal behind.
  if (open) process.kill(conversation.pid, 'SIGKILL');
  await expect.poll(() => birthOf(conversation.pid)).toBe('');
  await expect.poll(state).toBe('ready');
  await send('b', 'More feedback');
  expect(await outcome('b')).toEqual({ status: 'ok' });
  expect(heardMessages().at(-1)).toBe('More feedback');
});

const prepare = { tool: 'tavirn_reply', input: { action: 'prepare', batch_id: 'b' } };

test.each<[string, Scenario['steps'][number]]>([
  ['was interrupted', prepare],
  ['failed', { modelError: 'No credit' }],
])('feedback comes after a turn that %s, though no hook tells of its end', async (_name, step) => {
  const script = [{ when: 'Think', steps: [step] }];
  const { conversation, state, fallSilent } = await begin({ open: true, script });
  fallSilent();
  const turn = conversation.say('Think');
  if (step === prepare) {
    await expect.poll(state).toBe('runtime_busy');
    await conversation.say('\u001b');
  }
  await turn;
  expect(await state()).toBe('ready');
  process.kill(conversation.pid, 'SIGKILL');
});

test('a terminal that asks its user first is waited for, and one that is suspended or refuses is left alone', async () => {
  const settings = { permissions: { defaultMode: 'bypassPermissions' } };
  const { claude, conversation, state, send, outcome } = await begin({ open: true, settings });
  await expect.poll(() => send('a')).toEqual({ status: 'pending', error: 'runtime_waiting_user' });
  expect(await state()).toBe('runtime_busy');
  await conversation.say('');
  expect(await outcome('a')).toEqual({ status: 'ok' });
  await expect.poll(state).toBe('ready');

  process.kill(conversation.pid, 'SIGSTOP');
  expect(await state()).toBe('runtime_busy');
  process.kill(conversation.pid, 'SIGCONT');
  await change(claude.files.settings, (given: object | undefined) => ({ ...given, crossSessionInbound: 'refuse' }));
  expect(await state()).toBe('runtime_busy');
});

test('nobody else goes on with an open conversation whose messages others could take', async () => {
  const { claude, conversation, state } = await begin({ open: true });
  const folder = temporaryFolder();
  chmodSync(folder, 0o777);
  const messagingSocketPath = join(folder, 'inbox');
  await change<{ messagingSocketPath: string }>(join(claude.files.sessions, `${conversation.pid}.json`), (running) => {
    linkSync(running!.messagingSocketPath, messagingSocketPath);
    return { ...running, messagingSocketPath };
  });
  expect(await state()).toBe('claude_inbox_unreachable');
  process.kill(conversation.pid, 'SIGKILL');
  await expect.poll(state).toBe('ready');
});

test('a terminal waits for its user until they have agreed, however long the turn goes on', async () => {
  const settings = { permissions: { ask: ['mcp__tavirn__tavirn_reply'] } };
  const script = [{ when: 'Feedback', steps: [prepare] }];
  const { conversation, send, fallSilent } = await begin({ open: true, settings, script });
  fallSilent();
  await expect.poll(() => send('a')).toEqual({ status: 'pending', error: 'runtime_waiting_user' });
  await conversation.say('');
  await expect.poll(() => send('a')).toEqual({ status: 'pending' });
  process.kill(conversation.pid, 'SIGKILL');
});

test('a terminal at rest begins no turn, though the clock was set back since', async () => {
  const { claude, conversation, context, manifest } = await begin({ open: true });
  const file = join(claude.files.sessions, `${conversation.pid}.json`);
  await change(file, (running: object | undefined) => ({ ...running, statusUpdatedAt: Date.now() + 3_600_000 }));
  expect(await followOpened(manifest, { phase: 'queued', context } as ExecutionRecord)).toBeUndefined();
});

test('no file that somebody names in a message goes before the model', async () => {
  const { claude, conversation, home, send, outcome } = await begin();
  writeFileSync(join(home, 'secret key'), 'a secret');
  writeFileSync(join(home, '.env'), 'a secret');
  await send('a', `Look at a.example/@ann, @.env\n@~/.env\t@"${home}/secret key" ann@a.example`);
  expect(await outcome('a')).toEqual({ status: 'ok' });
  const [, { message, added }] = claude.transcript(conversation.id) as [unknown, Turn];
  expect(added.join()).not.toContain('a secret');
  expect(message).toMatch(/^Look at a\.example\/@ann, .* ann@a\.example$/s);
});

test('tells what the agent was refused, and that nobody knows what a killed one did', async () => {
  const { claude, driver, manifest, home, order, send, outcome } = await begin();
  const bind = { tool: 'tavirn_origin', input: { action: 'bind', url: 'https://a.example' } };
  await claude.setScript([{ when: 'Feedback', steps: [bind] }]);
  await send('b');
  const refused = 'claude_background_permission_required';
  const permission_tools = ['mcp__tavirn__tavirn_origin'];
  expect(await outcome('b')).toEqual({ status: 'error', error: refused, failure_cause: refused, permission_tools });

  const stuck = { ...manifest, binary: executable(join(home, 'stuck'), 'exec sleep 60') };
  expect(await driver.send(stuck, order('c'))).toMatchObject({ status: 'pending' });
  const idFile = join(manifest.root!, 'executions', 'c'.repeat(64), 'pid');
  process.kill(-Number(readFileSync(idFile, 'utf8')), 'SIGKILL');
  // The system gives ids to others.
  writeFileSync(idFile, `${process.pid}`);
  const unknown = { status: 'error', error: 'execution_outcome_unknown' };
  expect([await outcome('c'), await send('c')]).toMatchObject([unknown, unknown]);
});

test('finds a program that was moved to another folder of the search path', async () => {
  const { driver, manifest, context } = await begin();
  await driver.checkRuntime({ ...manifest, binary: '/moved/claude' }, context);
  const gone = driver.checkRuntime({ ...manifest, binary: '/moved/no-such-program' }, context);
  await expect(gone).rejects.toThrow('claude_not_found');
});

test('waits for the end of a turn, and finds no conversation that has gone', async () => {
  const { driver, manifest, context, conversation, claude, send } = await begin();
  const check = () => driver.checkRuntime(manifest, context);
  const file = sessionFile({ root: manifest.root! }, conversation.id);
  const turn = (pid: number) =>
    changePrivate<SessionRecord>(file, (record) => ({ ...record!, busy: true, pid, born: birthOf(process.pid) }));
  await turn(process.pid);
  await expect(check()).rejects.toThrow('runtime_busy');
  await expect(send('d')).rejects.toThrow('runtime_busy');
  // Its agent was killed, and somebody else has the id now. Some versions tell of no socket.
  await turn(process.ppid);
  writeFileSync(join(claude.files.sessions, '1.json'), JSON.stringify({ pid: 1, sessionId: conversation.id }));
  await check();

  rmSync(claude.files.projects, { recursive: true });
  await expect(check()).rejects.toThrow('original_session_not_found');
  const other = { ...context, conversationRef: 'other' };
  await expect(driver.checkRuntime(manifest, other)).rejects.toThrow('original_session_not_found');
});

test('a conversation whose folder is gone waits until it is back', async () => {
  const { manifest, conversation, home, state } = await begin();
  const cwd = join(home, 'worktree');
  const file = sessionFile({ root: manifest.root! }, conversation.id);
  await changePrivate<SessionRecord>(file, (record) => ({ ...record!, cwd }));
  expect(await state()).toBe('conversation_folder_missing');
  mkdirSync(cwd);
  expect(await state()).toBe('ready');
});

test('Claude Desktop takes messages in the open window, as long as it lives', async () => {
  const { driver, manifest, context, conversation, claude, send, outcome, order, fallSilent } = await begin({
    desktop: true,
  });
  expect(await send('e')).toMatchObject({ status: 'pending' });
  expect(await outcome('e')).toEqual({ status: 'ok' });
  expect(claude.transcript(conversation.id)).toMatchObject([
    {},
    { message: expect.stringMatching(/e{64}\nFeedback$/) },
  ]);

  // Killed at work, it tells nobody how far it came.
  fallSilent();
  await claude.setScript([{ when: 'Feedback', steps: [prepare] }]);
  const next = await claude.open({ desktop: true });
  await next.say('Hello');
  const there = { ...context, conversationRef: next.id, sessionRef: next.id };
  const later = { ...order('f'), context: there };
  await driver.send(manifest, later);
  const phase = () => readPrivate<ExecutionRecord>(executionFile(manifest.root!, later.reference));
  await expect.poll(phase).toMatchObject({ phase: 'running' });
  process.kill(next.pid, 'SIGKILL');
  await expect.poll(() => driver.observe(manifest, later)).toMatchObject({ error: 'execution_outcome_unknown' });
  const stateThere = () => driver.checkRuntime(manifest, there).then(() => 'ready', codeOf);
  await expect.poll(stateThere).toBe('original_session_unavailable');
});

test('a Claude Desktop that closes at once leaves the outcome to its hooks', async () => {
  const { manifest, context, home } = await begin();
  const inbox = join(home, 'inbox.sock');
  const server = createServer((socket) => socket.on('error', () => {}).destroy());
  await new Promise<void>((done) => void server.listen(inbox, done));
  onTestFinished(() => void server.close());
  const conversation = { context, inbox } as SessionRecord;
  await claudeDesktop.start({ manifest, conversation, reference: 'a'.repeat(64), message: 'x'.repeat(1_000_000) });
});
