import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { promptOf } from '../../window/screens/agents/connections/check.js';
import { localService } from '../support/account.js';
import { startApplication, type ApplicationOptions } from '../support/application.js';
import { placeBridge } from '../support/bridge-program.js';
import { installDsh, installOpenCode } from '../support/hosted-agents.js';
import { placeRuntimePrograms } from '../support/runtime-programs.js';
import { temporaryFolder } from '../support/temporary.js';

const url = 'https://github.com/ann/garden/pull/7';

async function begin(runtime: string, options: Partial<ApplicationOptions> = {}) {
  const service = await localService();
  const home = temporaryFolder();
  const application = await startApplication({
    service,
    environment: { TAVIRN_AGENT_HOME: home, TAVIRN_AGENT_PATH: `${home}/bin:/usr/bin:/bin` },
    ...options,
  });
  const { applicationFolder } = application.shell.app;
  await Promise.all([placeBridge(applicationFolder), placeRuntimePrograms(applicationFolder)]);
  await application.signIn();
  const ask = (action: string, input: object = {}): Promise<any> =>
    application.tavirn.api('/api/v1/runtimes', { runtime, action, ...input });
  return { service, home, application, ask };
}

test('feedback reaches the open conversation of a local workbench', async () => {
  const { service, home, application, ask } = await begin('deepseek-harness');
  const dsh = await installDsh({ home, service: service.address });
  const [found] = await ask('scan');
  expect(found).toMatchObject({ kind: 'web', version: '0.2.3-alpha.2', installed: false, launchRequired: true });
  const { connectionId } = await ask('add', { candidateId: found.id });
  expect(await ask('list')).toMatchObject([{ connectionId, ready: false, launchCommand: `${home}/bin/dsh web` }]);

  const { id, say, hear } = await dsh.start('web');
  expect((await say(`Look after ${url}`)).steps).toMatchObject([{ answer: { status: 'verified' } }]);
  await expect.poll(() => ask('list')).toMatchObject([{ connectionId, kind: 'web', ready: true }]);

  await application.tavirn.start();
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  const delivered = await hear();
  expect(delivered).toMatchObject({ id, message: expect.stringContaining('Please water the roses.') });
  expect(delivered.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
  const outcomes = () => service.control.seen().filter(({ call }) => call.endsWith('/receipts'));
  await expect.poll(outcomes).toMatchObject([{ data: { items: [{ action: 'ack' }] } }]);
});

test('the desktop application is connected while it is closed', async () => {
  const { service, home, ask } = await begin('deepseek-harness', { macOS: true });
  const dsh = await installDsh({ home, service: service.address });
  await dsh.installDesktop();
  const desktop = (await ask('scan')).find(({ kind }: { kind: string }) => kind === 'desktop');
  const add = () => ask('add', { candidateId: desktop.id });
  await expect(add()).rejects.toThrow('dsh_desktop_profile_required');
  const { close } = await dsh.start('desktop');
  await expect(add()).rejects.toThrow('dsh_desktop_profile_busy');
  await close();
  await add();
  const { say } = await dsh.start('desktop');
  expect((await say(`Look after ${url}`)).steps).toMatchObject([{ answer: { status: 'verified' } }]);
});

test('OpenCode answers a check and a test message in the project that they are for', async () => {
  const { service, home, ask } = await begin('opencode', { macOS: true });
  const openCode = await installOpenCode({ home, service: service.address });
  const [found] = await ask('scan');
  expect(found).toMatchObject({ kind: 'desktop', version: '2.4.2' });
  const { connectionId } = await ask('add', { candidateId: found.id });
  const garden = join(home, 'garden');
  mkdirSync(garden);
  const { say, hear } = await openCode.start();
  const { id } = await say(`/project ${garden}`);

  const { testId } = await ask('start-connection-check', { connectionId });
  await say(promptOf('opencode').replace('{p0}', testId));
  expect(await ask('connection-check-status', { connectionId, testId })).toEqual({ status: 'ok' });
  const [conversation] = await ask('conversations', { connectionId });
  const sent = await ask('test-message', { connectionId, conversationId: conversation.id });
  expect(await hear()).toMatchObject({ id, message: expect.stringContaining('Do not modify anything') });
  const status = () => ask('test-status', { connectionId, testId: sent.testId });
  await expect.poll(status).toEqual({ status: 'ok' });

  await openCode.set({ version: '2.4.0' });
  const [changed] = await ask('scan');
  expect(changed).toMatchObject({ installed: true, refreshRequired: true });
  expect(await ask('add', { candidateId: changed.id })).toMatchObject({ connectionId });
  expect(await ask('scan')).toMatchObject([{ refreshRequired: false }]);
});
