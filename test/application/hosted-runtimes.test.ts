/*
 * Takes runtimes that come as a web server or a desktop program from discovery to a delivered
 * message. The panel calls build on each other: a scan yields candidate ids, adding a candidate
 * yields a connection id, and the later calls refer to that connection. Adding alone doesn't prove
 * that messages pass, so the tests then talk inside the runtime and look for an answer that came
 * through the application. Feedback and test messages go the other way, and are compared with the
 * id of the conversation that should hear them.
 */
import { chmodSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { promptOf } from '../../window/screens/agents/connections/check.js';
import { installDsh, installOpenCode } from '../support/agents/agents.js';
import { applicationWithAgent } from '../support/agents/application.js';

const url = 'https://github.com/ann/garden/pull/7';

test('feedback reaches the open conversation of a local workbench', async () => {
  const { service, home, agent: dsh, application, panelOf } = await applicationWithAgent(installDsh);
  const ask = panelOf('deepseek-harness');
  const [found] = await ask('scan');
  expect(found).toMatchObject({ kind: 'web', version: '0.2.3-alpha.2', installed: false, launchRequired: true });
  const { connectionId } = await ask('add', { candidateId: found!.id });
  // The connection exists but isn't ready yet: that changes once a web conversation has bound
  // something. Until then the list names the command that launches the runtime.
  expect(await ask('list')).toMatchObject([{ connectionId, ready: false, launchCommand: `${home}/bin/dsh web` }]);

  const { id, say, hear } = await dsh.open('web');
  expect((await say(`Look after ${url}`)).steps).toMatchObject([{ answer: { status: 'verified' } }]);
  // This is polled, because the list may learn of the bind a moment after the conversation has its
  // answer.
  await expect.poll(() => ask('list')).toMatchObject([{ connectionId, kind: 'web', ready: true }]);

  // Receiving starts after the bind, so that the comment below has a conversation to go to.
  await application.tavirn.start();
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  const delivered = await hear();
  expect(delivered).toMatchObject({ id, message: expect.stringContaining('Please water the roses.') });
  expect(delivered.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
  // The agent's "complete" and the receipt for the service are separate steps. While no receipt
  // has arrived, the first outcome is undefined and the poll tries again.
  const outcomes = () => service.control.seen().filter(({ call }) => call.endsWith('/receipts'));
  await expect.poll(() => outcomes()[0]).toMatchObject({ data: { items: [{ action: 'ack' }] } });
});

test('the desktop application is connected while it is closed', async () => {
  const { agent: dsh, panelOf } = await applicationWithAgent(installDsh, { macOS: true });
  const ask = panelOf('deepseek-harness');
  await dsh.installDesktop();
  const desktop = (await ask('scan')).find(({ kind }) => kind === 'desktop');
  // The same candidate is tried three times: without a profile, with one in use, and with one that
  // is free.
  const add = () => ask('add', { candidateId: desktop!.id });
  await expect(add()).rejects.toThrow('dsh_desktop_profile_required');
  // Opening the program once turns "required" into "busy": there is a profile now, but the running
  // program holds it. The add goes through after the close.
  const { close } = await dsh.open('desktop');
  await expect(add()).rejects.toThrow('dsh_desktop_profile_busy');
  await close();
  await add();
  // This opening comes after the add, so its bind shows that a connection made while the program
  // was closed takes effect at the next launch.
  const { say } = await dsh.open('desktop');
  expect((await say(`Look after ${url}`)).steps).toMatchObject([{ answer: { status: 'verified' } }]);
});

test('OpenCode answers a check and a test message in the project that they are for', async () => {
  const { home, agent: openCode, panelOf } = await applicationWithAgent(installOpenCode, { macOS: true });
  const ask = panelOf('opencode');
  const [found] = await ask('scan');
  expect(found).toMatchObject({ kind: 'desktop', version: '2.4.2' });
  const { connectionId } = await ask('add', { candidateId: found!.id });
  const garden = join(home, 'garden');
  mkdirSync(garden);
  const { say, hear } = await openCode.open();
  // The id belongs to the conversation in the garden project. The test message below has to arrive
  // under this same id.
  const { id } = await say(`/project ${garden}`);

  const { testId } = await ask('start-connection-check', { connectionId });
  // The check is recognised by its testId, which takes the place of the placeholder in the prompt.
  // The turn is over when say returns, so the status is read without polling.
  await say(promptOf('opencode').replace('{p0}', testId));
  expect(await ask('connection-check-status', { connectionId, testId })).toEqual({ status: 'ok' });
  const [conversation] = await ask('conversations', { connectionId });
  const sent = await ask('test-message', { connectionId, conversationId: conversation!.id });
  expect(await hear()).toMatchObject({ id, message: expect.stringContaining('Do not modify anything') });
  const status = () => ask('test-status', { connectionId, testId: sent.testId });
  await expect.poll(status).toEqual({ status: 'ok' });

  // An update replaces the program too.
  const update = async (version: string) => {
    await openCode.setVersion(version);
    chmodSync(join(home, 'Applications/OpenCode.app/Contents/Resources/opencode-cli'), 0o755);
  };
  await update('2.5.0');
  await expect.poll(() => ask('list')).toMatchObject([{ ready: false, error: 'runtime_connection_setup_required' }]);

  // The versions go from 2.4.2 over 2.5.0 to 2.4.0. The last one can be used again, but the scan
  // first asks for a refresh. Adding it then keeps the connectionId instead of making a second
  // connection.
  await update('2.4.0');
  const [changed] = await ask('scan');
  expect(changed).toMatchObject({ installed: true, refreshRequired: true });
  expect(await ask('add', { candidateId: changed!.id })).toMatchObject({ connectionId });
  expect(await ask('scan')).toMatchObject([{ refreshRequired: false }]);
  await expect.poll(() => ask('list')).toMatchObject([{ ready: true, error: '' }]);
});
