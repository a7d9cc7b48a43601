/*
 * Takes agents through the connections panel, from the scan to a connection that has proved
 * itself, with OpenClaw and Claude Code set up for each test. `panelOf` gives a function that
 * sends panel actions for one runtime. A scan yields candidates, adding one yields a connection
 * id, and the later actions refer to that id. A connection counts as ready only after a check
 * whose id went through a real conversation with the agent.
 */
import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ConnectionRow } from '../../app/lib/contracts/runtimes/connections.js';
import type { NativeUpdatePlan } from '../../app/lib/contracts/runtimes/plugin-releases.js';
import { promptOf } from '../../window/screens/agents/connections/check.js';
import { installClaude, startOpenClaw } from '../support/agents/agents.js';
import { applicationWithAgent } from '../support/agents/application.js';
import { temporaryFolder } from '../support/temporary.js';

test('OpenClaw is found, added, checked from a chat, tested, paused, removed and added again', async () => {
  const { agent: openclaw, panelOf } = await applicationWithAgent(startOpenClaw);
  const ask = panelOf('openclaw');
  expect(await ask('list')).toEqual([]);
  const [found] = await ask('scan');
  expect(found).toEqual({ id: 'openclaw-local', kind: 'gateway', version: '2026.9.6', installed: false });

  const { connectionId, existing } = await ask('add', { candidateId: found!.id });
  expect(existing).toBe(false);
  // Adding the same candidate again makes no second connection: it returns the first id and says
  // so.
  expect(await ask('add', { candidateId: found!.id })).toEqual({ connectionId, existing: true });
  expect(await ask('list')).toMatchObject([{ connectionId, enabled: true, ready: false, error: '' }]);

  const { testId } = await ask('start-connection-check', { connectionId });
  const chat = await openclaw.open({ name: 'garden' });
  // The prompt is the one the window shows, with the test id put in for `{p0}`. The agent has to
  // bring that id back, which proves that the chat reaches this connection.
  await openclaw.say(chat, promptOf('openclaw').replace('{p0}', testId));
  expect(await ask('connection-check-status', { connectionId, testId })).toEqual({ status: 'ok' });
  expect(await ask('list')).toMatchObject([{ ready: true }]);

  const [conversation] = await ask('conversations', { connectionId });
  const sent = await ask('test-message', { connectionId, conversationId: conversation!.id });
  // Asked before the test message is done: a connection can't be removed while an operation on it
  // is running.
  await expect(ask('remove-connection', { connectionId })).rejects.toThrow('connection_operation_in_progress');
  await expect.poll(() => ask('test-status', { connectionId, testId: sent.testId })).toEqual({ status: 'ok' });
  expect((await openclaw.transcript(chat)).at(-1)!.message).toContain('Do not modify anything');

  // The spaces around the name are there to be trimmed, as the next list shows.
  await ask('rename', { connectionId, name: ' Garden ' });
  await ask('toggle-connection', { connectionId, enabled: false });
  expect(await ask('list')).toMatchObject([{ name: 'Garden', enabled: false, ready: false }]);
  await ask('remove-connection', { connectionId });
  expect(await ask('list')).toEqual([]);
  // The id is the same as before the removal, but `existing` is false. Name, pause and readiness
  // start afresh, so an earlier check doesn't carry over.
  expect(await ask('add', { candidateId: found!.id })).toEqual({ connectionId, existing: false });
  expect(await ask('list')).toMatchObject([{ name: '', enabled: true, ready: false }]);
});

test('Claude Code is added where it was found, and a paused connection proves nothing', async () => {
  const { agent: claude, application, panelOf } = await applicationWithAgent(installClaude);
  const ask = panelOf('claude-code');
  const [found] = await ask('scan');
  expect(found).toMatchObject({ kind: 'cli', installed: false });
  const { connectionId } = await ask('add', { candidateId: found!.id });
  // The candidate stays in the scan after it was added, now marked as installed.
  expect(await ask('scan')).toMatchObject([{ kind: 'cli', installed: true }]);
  expect(await ask('list')).toMatchObject([{ connectionId, enabled: true, ready: false, error: '' }]);

  const conversation = await claude.open();
  const checkWith = (testId: string) => conversation.say(promptOf('claude-code').replace('{p0}', testId));
  // Begun before the pause and used during it, so the refusal comes from the pause and not from a
  // missing check.
  const paused = await ask('start-connection-check', { connectionId });
  await ask('toggle-connection', { connectionId, enabled: false });
  expect((await checkWith(paused.testId)).steps).toMatchObject([{ error: 'agent_access_paused' }]);
  await ask('toggle-connection', { connectionId, enabled: true });
  // A new check, since the first id was already spent on the refused attempt.
  const { testId } = await ask('start-connection-check', { connectionId });
  expect((await checkWith(testId)).steps).toMatchObject([{ answer: { status: 'connection_verified' } }]);
  expect(await ask('connection-check-status', { connectionId, testId })).toEqual({ status: 'ok' });
  expect(await ask('list')).toMatchObject([{ ready: true }]);
  // The application's overall status has to agree with what the panel lists.
  expect((await application.status()).runtimes).toMatchObject([{ ready: true, connectionCount: 1 }]);

  const [target] = await ask('conversations', { connectionId });
  const sent = await ask('test-message', { connectionId, conversationId: target!.id });
  await expect.poll(() => ask('test-status', { connectionId, testId: sent.testId })).toEqual({ status: 'ok' });
  expect(claude.transcript(conversation.id).at(-1)!.message).toContain('Do not modify anything');
});

test("a newer plugin of the application's own replaces the installed one, and the conversation goes on", async () => {
  const { agent: claude, application, panelOf } = await applicationWithAgent(installClaude);
  const ask = panelOf('claude-code');
  await ask('add', { candidateId: (await ask('scan'))[0]!.id });
  // Opened before the update and used again after it, to show that a running conversation survives
  // the change of plugin.
  const conversation = await claude.open();

  const shipped = join(application.shell.app.applicationFolder, 'dist/integrations/local-runtime-origin');
  const read = (name: string) => JSON.parse(readFileSync(join(shipped, name), 'utf8'));
  // Kept as one text, because the checksum in the plan must match the file byte for byte. The same
  // text is hashed and written.
  const text = JSON.stringify({ ...read('package.json'), version: '0.9.0' });
  const { artifacts, ...plan } = read('update-plan.json');
  artifacts['package.json'] = createHash('sha256').update(text).digest('hex');
  writeFileSync(join(shipped, 'package.json'), text);
  // Version and checksum change together, so the plan describes the package that now lies beside
  // it.
  writeFileSync(join(shipped, 'update-plan.json'), JSON.stringify({ ...plan, version: '0.9.0', artifacts }));

  await application.tavirn.refreshStatus();
  // The updates are keyed by plugin instance; as pairs, their ids can be read along with the
  // plans.
  const plans = async () => Object.entries((await application.status()).nativePluginUpdates);
  await expect.poll(plans).toMatchObject([[expect.any(String), { status: 'available', version: '0.9.0' }]]);
  const [[instanceId, { version, revision }]] = (await plans()) as [[string, NativeUpdatePlan]];
  const update = (fields: object) =>
    application.tavirn.api('/api/v1/runtimes', { runtime: 'claude-code', action: 'update', instanceId, ...fields });
  // An update names the revision it was offered under. Another revision is refused, so what gets
  // installed is what the user was shown.
  await expect(update({ version, revision: 'another' })).rejects.toThrow('plugin_update_changed');
  expect(await update({ version, revision })).toMatchObject([{ pluginVersion: '0.9.0', error: '' }]);
  // Once installed, the update is no longer offered.
  expect(await plans()).toEqual([]);

  const [{ connectionId }] = (await ask('list')) as [ConnectionRow];
  const { testId } = await ask('start-connection-check', { connectionId });
  await conversation.say(promptOf('claude-code').replace('{p0}', testId));
  expect(await ask('connection-check-status', { connectionId, testId })).toEqual({ status: 'ok' });
});

test('where no plugin could reach the desktop, adding an agent says why', async () => {
  // Unix socket paths are limited to little more than a hundred bytes. A folder name of 100
  // characters below the temporary folder uses that up before the socket's own name is added.
  const dataFolder = join(temporaryFolder(), 'a'.repeat(100));
  const { panelOf } = await applicationWithAgent((place) => Promise.all([startOpenClaw(place), installClaude(place)]), {
    dataFolder,
  });
  // Scanning still works for both runtimes. Only adding needs the socket, so that is where the
  // reason has to appear.
  for (const runtime of ['openclaw', 'claude-code']) {
    const ask = panelOf(runtime);
    const [found] = await ask('scan');
    await expect(ask('add', { candidateId: found!.id })).rejects.toThrow('agent_socket_path_too_long');
  }
});
