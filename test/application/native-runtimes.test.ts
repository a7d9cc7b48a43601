/*
 * Connects runtimes that are installed as commands on the computer, and then damages, updates or
 * restarts what the connection depends on. The usual path is scan, add, a conversation that binds
 * the pull request, and receiving, after which a comment has to appear in that same conversation.
 * Most tests run for several runtimes from a table, through the few methods that these share.
 * Where an application is started again, its panel has to be taken anew, because the old one talks
 * to the application that has quit.
 */
import { copyFileSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Codex } from '../../service/agents/codex/index.js';
import { installClaude, installCodex, installDsh } from '../support/agents/agents.js';
import { applicationWithAgent, panelFor } from '../support/agents/application.js';
import { temporaryFolder } from '../support/temporary.js';

/**
 * This is what the tests need from either runtime. stopAppServer is optional, because not both of
 * them have such a server.
 */
type Native = Pick<Codex, 'open' | 'transcript'> & Partial<Pick<Codex, 'stopAppServer'>>;
const url = 'https://github.com/ann/garden/pull/7';

test.each([
  ['claude-code', installClaude],
  ['codex', installCodex],
])(
  'feedback reaches the conversation of %s that made the work, whose answer closes the delivery',
  async (runtime, install) => {
    const { service, agent, application, panelOf, receipts } = await applicationWithAgent<Native>(install);
    const ask = panelOf(runtime);
    const [found] = await ask('scan');
    expect(found).toMatchObject({ kind: 'cli', installed: false });
    const { connectionId } = await ask('add', { candidateId: found!.id });

    const conversation = await agent.open();
    const { steps } = await conversation.say(`Look after ${url}`);
    expect(steps).toMatchObject([{ answer: { status: 'verified' } }]);
    // The bind is the proof that the hooks work, so the connection is ready as soon as that turn
    // has ended.
    expect(await ask('list')).toMatchObject([{ connectionId, kind: 'cli', ready: true }]);
    // The conversation is closed before receiving starts, so the delivery has to reach it by its
    // id and not through an open session.
    await conversation.close();

    await application.tavirn.start();
    service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
    // Entry 0 is the request from above and entry 1 the delivery. It is undefined until the
    // comment has arrived.
    const delivered = () => agent.transcript(conversation.id)[1];
    await expect.poll(delivered).toBeDefined();
    expect(delivered()!.message).toContain('Please water the roses.');
    expect(delivered()!.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
    // This is the application's own record of the delivery. What the service has heard is checked
    // after it.
    expect(receipts()).toMatchObject([{ complete: true, operations: { answer: { status: 'confirmed' } } }]);
    const outcomes = () => service.control.seen().filter(({ call }) => call.endsWith('/receipts'));
    await expect.poll(() => outcomes()[0]).toMatchObject({ data: { items: [{ action: 'ack' }] } });
  },
);

test('adding it again brings back what got lost, and nothing else changes', async () => {
  const { agent, panelOf } = await applicationWithAgent(installClaude);
  const ask = panelOf('claude-code');
  // Scans anew each time, so that the candidate belongs to the present state of the computer.
  const add = async () => ask('add', { candidateId: (await ask('scan'))[0]!.id });
  const { connectionId } = await add();
  expect(await add()).toEqual({ connectionId, existing: true });
  // The add below reports the same as the one before, although it has to write the settings again.
  // That it did so shows in the bind at the end, which needs the hooks.
  rmSync(agent.files.settings);
  expect(await add()).toEqual({ connectionId, existing: true });
  const conversation = await agent.open();
  expect(await conversation.say(`Look after ${url}`)).toMatchObject({ steps: [{ answer: { status: 'verified' } }] });
});

test.each([
  ['claude-code', installClaude],
  ['codex', installCodex],
])('%s needs repair once its Node.js is gone, and goes on when it is added again', async (runtime, install) => {
  const executable = join(temporaryFolder(), 'node');
  // The runtime gets a link to Node.js in a folder of its own. Removing the link later takes
  // Node.js away from the connection, but not from the tests.
  symlinkSync(process.execPath, executable);
  const first = await applicationWithAgent<Native>(install, { executable });
  const { service, agent, application } = first;
  const before = first.panelOf(runtime);
  const { connectionId } = await before('add', { candidateId: (await before('scan'))[0]!.id });
  const conversation = await agent.open();
  await conversation.say(`Look after ${url}`);
  await application.tavirn.start();
  // Everything that runs has to end before the link is removed, or the damage wouldn't show.
  await conversation.close();
  // As long as it runs, it keeps the hooks that it has read.
  await agent.stopAppServer?.();
  await application.quit();
  rmSync(executable);

  const again = await first.startAgain();
  const ask = panelFor(again)(runtime);
  expect(await ask('list')).toMatchObject([{ ready: false, error: 'runtime_connection_setup_required' }]);
  // Nothing can be added in the moments in which receiving tries to start.
  const add = async () => ask('add', { candidateId: (await ask('scan'))[0]!.id });
  await expect.poll(add).toEqual({ connectionId, existing: true });
  expect(await ask('list')).toMatchObject([{ connectionId, ready: true, error: '' }]);

  // The address was bound before the damage. A delivery without a new bind shows that the repair
  // has kept the conversation.
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  const delivered = () => agent.transcript(conversation.id)[1]?.steps.at(-1);
  await expect.poll(delivered).toMatchObject({ answer: { status: 'complete' } });
});

test.each([
  ['claude-code', 'desktop-hook/lib/host/claude-desktop-hook', installClaude],
  ['claude-code', 'plugin/cli', installClaude],
  ['codex', 'plugin/cli', installCodex],
  ['deepseek-harness', 'plugin/lib/host/deepseek-origin', installDsh],
])('the first start after an update renews what %s has of the application: %s', async (runtime, script, install) => {
  const { application, panelOf, startAgain } = await applicationWithAgent<unknown>(install);
  const ask = panelOf(runtime);
  await ask('add', { candidateId: (await ask('scan'))[0]!.id });
  const { dataFolder } = application;
  await application.quit();

  // The names are relative to the data folder and include subfolders. The endings in the table can
  // therefore find a copy without knowing the folders above it.
  const files = readdirSync(dataFolder, { recursive: true, encoding: 'utf8' });
  const copy = join(
    dataFolder,
    files.find((name) => name.endsWith(script))!,
  );
  const current = readFileSync(copy, 'utf8');
  // The copy is changed while the application is closed, so it is the next start that has to
  // notice the difference. The text read before serves as the measure.
  writeFileSync(copy, 'of an earlier version');
  await startAgain();
  await expect.poll(() => readFileSync(copy, 'utf8')).toBe(current);
});

test('the desktop application proves that it can call, and be called', async () => {
  const { home, agent, panelOf } = await applicationWithAgent(installCodex, { macOS: true });
  const ask = panelOf('codex');
  const resources = join(home, 'Applications/Codex.app/Contents/Resources');
  mkdirSync(resources, { recursive: true });
  // A copy of the launcher inside the application's folder makes the scan find a desktop runtime
  // next to the command line one.
  copyFileSync(agent.launcher, join(resources, 'codex'));
  const [cli, desktop] = await ask('scan');
  expect([cli, desktop]).toMatchObject([{ kind: 'cli' }, { kind: 'desktop' }]);
  await ask('add', { candidateId: cli!.id });
  // Adding the first runtime may change what a scan reports, so the second candidate is taken from
  // a new one.
  const [, there] = await ask('scan');
  const { connectionId } = await ask('add', { candidateId: there!.id });

  const { testId } = await ask('start-connection-check', { connectionId });
  const conversation = await agent.openInApplication();
  // The testId in the message ties this call to the check that was started above.
  await conversation.say(`Call tavirn_origin with action: check_connection and request_id: ${testId}`);
  const state = () => ask('connection-check-status', { connectionId, testId });
  await expect.poll(state).toEqual({ status: 'ok' });
  // The turn ends after the call that counts.
  await expect
    .poll(() => agent.transcript(conversation.id))
    .toMatchObject([
      { steps: [{ answer: { status: 'connection_test_queued' } }] },
      { steps: [{ answer: { status: 'connection_verified' } }] },
    ]);
  // The check has proved the desktop connection alone. The command line one waits for a
  // conversation of its own, which follows below.
  expect(await ask('list')).toMatchObject([
    { kind: 'cli', ready: false },
    { connectionId, ready: true },
  ]);

  // The same app server holds it.
  const { steps } = await (await agent.open()).say(`Look after ${url}`);
  expect(steps).toMatchObject([{ answer: { status: 'verified' } }]);
  expect(await ask('list')).toMatchObject([{ kind: 'cli', ready: true }, {}]);
});
