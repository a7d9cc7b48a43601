/*
 * Interrupts, slows, updates and moves OpenClaw, and checks that the connection works again
 * afterwards. Commands are made slow or failing through openclaw.fail before the application runs
 * them, and a damaged plugin gives an installation something to do. Where a test needs a certain
 * moment, it waits for a reported stage, a running process or a request held at the service, and
 * not for a fixed time. Restarts use the same data folder and vault key, so they find what the
 * earlier run left.
 */
import { randomBytes } from 'node:crypto';
import { appendFileSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { obligingAgent } from '../../service/agents/script.js';
import { startApplication, startApplicationProcess, type RunningApplication } from '../support/application.js';
import { agentsIn, connectedOpenClaw } from '../support/agents/application.js';
import { startedWith } from '../support/processes.js';
import { testVault } from '../support/vault.js';

/** It has to be installed anew then. */
const damagePlugin = ({ dataFolder }: RunningApplication) =>
  appendFileSync(join(`${dataFolder}-openclaw`, 'integrations/tavirn-origin/index.mjs'), '\n');

test('whenever an installation is cut off, the next one works', async () => {
  // The key is shared with the processes started below, which could not open the stored sign-in
  // with another one.
  const vaultKey = randomBytes(32);
  const { service, openclaw, application } = await connectedOpenClaw({ vault: testVault(vaultKey) });
  // The processes below use the same data folder, so this application has to let go of it first.
  await application.quit();
  const { dataFolder } = application;
  // The application runs in a process of its own here, so that it can be stopped in the middle of
  // an installation.
  const begin = () => startApplicationProcess(service, dataFolder, vaultKey, agentsIn(openclaw.home));

  for (const [command, stage] of [
    ['plugins install', 'plugin_install'],
    ['plugins reload', 'plugin_reload'],
  ] as const) {
    // This belongs in each round, since the successful installation at the end of the round before
    // has mended the plugin.
    damagePlugin(application);
    await openclaw.fail({ command, idle: true, before: 60_000 });
    const cutOff = await begin();
    // The answer isn't awaited: the command is held for a minute, and the process is stopped long
    // before.
    void cutOff.ask('agentIntegration', { action: 'install' });
    const at = async () => (await cutOff.ask('status')).answer.integrationOperation?.stage;
    await expect.poll(at).toBe(stage);
    const running = () => startedWith(`HOME=${openclaw.home}`).map((process) => process.command);
    // The stage may be reported before the command has started. Waiting for the process as well
    // makes sure that the cut hits the command itself.
    await expect.poll(running).toContainEqual(expect.stringContaining(command));
    await cutOff.stop();

    const next = await begin();
    const installed = await next.ask('agentIntegration', { action: 'install' });
    // The stage is passed as the message, so a failure tells which round it was.
    expect(installed.answer, stage).toMatchObject({ enabled: true, reloadRequired: false });
    await next.stop();
  }
});

test('a repair lets an agent finish its work, and receiving goes on afterwards', async () => {
  const { service, openclaw, application } = await connectedOpenClaw();
  const { tavirn } = application;
  const chat = await openclaw.open({ name: 'garden' });
  const url = 'https://github.com/ann/garden/pull/7';
  await openclaw.say(chat, `Look after ${url}`);
  await tavirn.start();

  const bind = { tool: 'tavirn_origin', input: { action: 'bind', url } };
  // This is the part of the usual script that answers a delivery. A bind is put in front of it, so
  // that the agent sends a request in the middle of its work that can be held.
  const { when, steps } = obligingAgent.find((scenario) => scenario.when === 'batch_id: ')!;
  await openclaw.setScript([{ when, steps: [bind, ...steps] }]);
  // The first bind has been made above. Held from here on is the one that the delivery makes.
  const held = service.control.hold({ path: '/api/v1/artifact-bindings/bind' });
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  await held.reached;
  // The repair waits for the agent, and the agent for the held request. Awaiting the repair before
  // the release would therefore never end.
  const repaired = tavirn.agentIntegration({ action: 'install', refreshRuntime: true });
  held.release();
  expect(await repaired).toMatchObject({ reused: true, reloadRequired: false });

  // Read without polling: the work has to be complete by the time the repair returns.
  const [, delivered] = await openclaw.transcript(chat);
  expect(delivered!.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
  await expect.poll(async () => (await application.status()).running).toBe(true);
  expect((await openclaw.say(chat, 'Hello')).added).toMatchObject([expect.stringContaining('tavirn_origin')]);
});

test('an OpenClaw that has updated itself says what it needs, and a repair gives it', async () => {
  const { openclaw, application } = await connectedOpenClaw({ release: '2026.3.7' });
  const { tavirn } = application;
  // OpenClaw changes without the application's doing, as an update by itself would. The
  // application finds out when it is asked for the status.
  await openclaw.setRelease('2026.9.6');
  const inspected = () => tavirn.agentIntegration({ action: 'status' });
  expect(await inspected()).toMatchObject({ error: 'openclaw_hook_permission_denied' });
  expect((await application.status()).agentVersion).toContain('2026.9.6');
  await tavirn.agentIntegration({ action: 'install' });
  // The property has to be absent, and not just empty.
  expect(await inspected()).not.toHaveProperty('error');
});

test('an OpenClaw that lies in another folder after an update goes on receiving, also from the next start on', async () => {
  const { service, home, openclaw, application, startAgain } = await connectedOpenClaw();
  const chat = await openclaw.open({ name: 'garden' });
  const url = 'https://github.com/ann/garden/pull/7';
  await openclaw.say(chat, `Look after ${url}`);
  await application.tavirn.start();
  // Looks at the newest message, so it can be used again for a second comment in the same chat.
  const hears = async (text: string) => {
    service.control.comment({ url, text, author: 'bob' });
    await expect.poll(async () => (await openclaw.transcript(chat)).at(-1)!.message).toContain(text);
  };

  mkdirSync(join(home, '.local/bin'), { recursive: true });
  // The launcher is gone from its old path while the application runs. The first comment tests the
  // running application, and the second one tests a new start.
  renameSync(openclaw.launcher, join(home, '.local/bin/openclaw'));
  await hears('Please water the roses.');
  await application.quit();

  const again = await startAgain();
  expect(await again.tavirn.agentIntegration({ action: 'status' })).not.toHaveProperty('error');
  await hears('And the tulips.');
});

test('nobody waits for an OpenClaw that is slow, and what it prints stays where it is', async () => {
  const { service, openclaw, application } = await connectedOpenClaw();
  const { tavirn, dataFolder, vault } = application;
  // The command fails and prints a text that can be recognised. The thrown error has to be a code
  // of the application, and the log must not contain the text.
  await openclaw.fail({ command: 'plugins enable', idle: true, error: 'a secret', exit: 1 });
  damagePlugin(application);
  await expect(tavirn.agentIntegration({ action: 'install' })).rejects.toThrow('openclaw_plugin_enable_failed');
  expect(JSON.stringify(await tavirn.logs())).not.toContain('a secret');
  await application.quit();

  // A start that waited for this command would take a minute. The status below has to come from
  // what is known without it.
  await openclaw.fail({ command: 'config get', before: 60_000 });
  const again = await startApplication({ service, dataFolder, vault, environment: agentsIn(openclaw.home) });
  expect((await again.status()).integration).toMatchObject({ installed: true, enabled: true });
});
