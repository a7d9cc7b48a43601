/*
 * Follows the plugin inside OpenClaw from its installation to the first bind and the answer to a
 * comment. What a chat was given shows in the added texts, and what its agent did shows in the
 * steps and their answers. These are compared with the application's status and its stored
 * profile, which learn from the plugin's calls that it is loaded and works. OpenClaw is stopped
 * and started where a plugin has to be loaded anew.
 */
import { expect, test } from 'vitest';
import type { Release } from '../../service/agents/openclaw/index.js';
import { readStoredProfile } from '../support/application.js';
import { connectedOpenClaw } from '../support/agents/application.js';

test('every chat has the rules that the user saved, also while one of them binds what it made', async () => {
  const { service, openclaw, application } = await connectedOpenClaw();
  const { tavirn } = application;
  // Saving sends back the revision that was read, and raises it by one. The last expectation looks
  // for that new number.
  const { revision, rules } = await tavirn.agentRules();
  await tavirn.agentRules({ action: 'save', revision, rules: { ...rules, browser: 'Always wave.' } });

  // Eight letters make eight chats: the first one binds, and the other seven are asked while it
  // does.
  const [maker, ...others] = await Promise.all([...'abcdefgh'].map((name) => openclaw.open({ name })));
  const held = service.control.hold({ path: '/api/v1/artifact-bindings/bind' });
  // Not awaited, because the turn can't end while the bind is held.
  const binds = openclaw.say(maker!, 'Look after https://github.com/ann/garden/pull/7');
  // From here on the bind is known to be under way, so the prompts of the others really fall into
  // that time.
  await held.reached;
  const prompts = await Promise.all(others.map((chat) => openclaw.say(chat, 'Hello')));
  // The comparison is exact: the seven chats get the saved rule and no other text.
  expect(prompts.map(({ added }) => added)).toEqual(Array(7).fill(['Always wave.']));
  held.release();
  expect(await binds).toMatchObject({ added: ['Always wave.'], steps: [{ answer: { status: 'verified' } }] });

  expect(service.control.bindings()).toMatchObject([{ status: 'active' }]);
  const { integration } = await readStoredProfile(application);
  expect(integration).toMatchObject({ enabled: true, verified: true });
  // The plugin has reported which rules it saw, and the report names the same installation as the
  // stored profile.
  expect((await tavirn.agentRules()).observed).toMatchObject({
    revision: revision + 1,
    installationId: integration!.installationId,
  });
});

test('feedback reaches the chat that made the work, and its answer stands where the feedback was written', async () => {
  const { service, openclaw, application } = await connectedOpenClaw();
  const url = 'https://github.com/ann/garden/pull/7';
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  await application.tavirn.start();
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });

  // Entry 0 is the request to look after the address, so the delivery is entry 1.
  const delivered = async () => (await openclaw.transcript(chat))[1];
  await expect.poll(delivered).toMatchObject({ status: 'ok' });
  const { message, steps } = (await delivered())!;
  expect(message).toContain('Please water the roses.');
  // A step has either an answer or an error. Taking whichever is there lets a failed step show its
  // error in the comparison. The order is part of the rule: ask whether sending is allowed, send,
  // confirm, and complete.
  expect(steps.map((step) => ('answer' in step ? step.answer : step.error))).toMatchObject([
    { can_send: true },
    { native_id: expect.any(String) },
    { status: 'confirmed' },
    { status: 'complete' },
  ]);
});

test('a plugin that was installed while OpenClaw was closed needs nothing more once OpenClaw has loaded it', async () => {
  const { openclaw, application } = await connectedOpenClaw();
  const integration = async () => (await application.status()).integration;
  // OpenClaw is closed before the installation, so nothing can load the new plugin until it starts
  // again.
  await openclaw.stop();
  await application.tavirn.agentIntegration({ action: 'install', refreshRuntime: true });
  expect(await integration()).toMatchObject({ reloadRequired: true });
  await openclaw.start();
  // The user does nothing more here. The application has to notice by itself that the plugin has
  // been loaded.
  await expect.poll(integration).toMatchObject({ reloadRequired: false, reloadIssue: null });
});

test.each<Release>(['2026.3.7', '2026.4.24'])(
  'an older OpenClaw, %s, gets as far as the first bind',
  async (release) => {
    const { openclaw, application } = await connectedOpenClaw({ release });
    // It can't reload a plugin: it has to start again.
    expect((await application.status()).integration).toMatchObject({ reloadRequired: true });
    // The restart loads the plugin, and the bind below then proves that it works. At the end the
    // stored profile has to show both.
    await openclaw.stop();
    await openclaw.start();
    const chat = await openclaw.open({ name: 'garden' });
    const { added, steps } = await openclaw.say(chat, 'Look after https://github.com/ann/garden/pull/7');
    // The added text names the tool, so the agent of this chat has been told how to bind.
    expect(added).toMatchObject([expect.stringContaining('tavirn_origin')]);
    expect(steps).toMatchObject([{ answer: { status: 'verified' } }]);
    expect((await readStoredProfile(application)).integration).toMatchObject({ reloadRequired: false, verified: true });
  },
);
