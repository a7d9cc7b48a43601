/*
 * Mounts the agents page on OpenClaw with a chosen status and checks when the setup block appears,
 * which remedy it offers and what request a press sends. `openClaw` prepares the store and the
 * scripted computer alike, and returns the page together with `press` and `setup`. The last test
 * needs no page and calls `connectionCount` directly.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { mounted } from '../../../test/support/window/mounted.js';
import { integration } from '../../../test/support/window/scripted/agent-data.js';
import type { RuntimeRow, FullStatus } from '../../../app/lib/contracts/desktop-status.js';
import AgentsView from './AgentsView.vue';
import { connectionCount } from './agent-card.js';

async function openClaw(status: Partial<FullStatus> = {}) {
  const page = await mounted(AgentsView, {
    state: 'openclaw',
    prepare({ store, scripted }) {
      Object.assign(store.state, { page: 'agents', connection: 'openclaw' });
      // The scripted computer gets the status as well as the store, so that a later poll does not
      // replace the problem under test with another status.
      scripted.update(status);
      Object.assign(store.state.status, status);
    },
  });
  const press = async (name: string) => {
    page.button(name).click();
    await flushPromises();
  };
  // `setup` looks the block up at each call, because a poll can remove it during a test.
  return { ...page, press, setup: () => page.wrapper.find('.setup') };
}

test.for([
  ['its files are another one’s', { error: 'openclaw_plugin_other_source' }, 'Fix integration', 'install', true],
  ['it has an old contract', { version: 1 }, 'Fix integration', 'install', true],
  ['it waits to be loaded', { reloadRequired: true, verified: false }, 'Reload the plugin', 'reload', undefined],
  ['it may be enabled or not', { activationPending: true }, 'Check Integration', 'status', undefined],
  ['OpenClaw has switched it off', { enabled: false }, 'Check Integration', 'status', undefined],
] as const)('a plugin is brought back when %s', async ([, problem, label, request, refreshRuntime]) => {
  const { press, asked, setup } = await openClaw({ integration: { ...integration, ...problem } });
  expect(setup().exists()).toBe(true);
  await press(label);
  // Where the last column is undefined the spread adds nothing, and `toMatchObject` then leaves
  // `refreshRuntime` unchecked.
  expect(asked('agentIntegration')[0]![0]).toMatchObject({
    action: request,
    ...(refreshRuntime && { refreshRuntime }),
  });
});

test('an OpenClaw that can’t reload the plugin is to be restarted, which ends the setup', async () => {
  const unloaded = { ...integration, reloadRequired: true, reloadIssue: 'openclaw_plugin_reload_unsupported' };
  const { setup, scripted, store } = await openClaw({ integration: unloaded });
  const text = setup().text();
  expect(text.match(/Restart OpenClaw/g)).toHaveLength(1);
  expect(text).not.toContain('Reload the plugin');
  // The computer now reports an integration without the reload flag; one poll has to be enough to
  // remove the block, with no button pressed.
  scripted.update({ integration });
  await store.pollStatus();
  expect(setup().exists()).toBe(false);
});

test('a plugin that works needs no setup, nor does one that the user has put aside', async () => {
  expect((await openClaw()).setup().exists()).toBe(false);
  // This error alone does bring up the block, as the table above shows, so here it can only be
  // `openClawPaused` that hides it.
  const problem = { ...integration, error: 'openclaw_plugin_other_source' };
  expect((await openClaw({ integration: problem, openClawPaused: true })).setup().exists()).toBe(false);
});

test('an old OpenClaw is said so, and nothing can be installed into it', async () => {
  const { setup, button } = await openClaw({
    agentVersion: 'OpenClaw 2025.1.1',
    integration: { ...integration, version: 1 },
  });
  expect(setup().text()).toContain('OpenClaw 2026.3.7');
  expect(button('Fix integration').disabled).toBe(true);
  expect(button('Re-check').disabled).toBe(false);
});

test('connections are counted as the computer knows them', () => {
  const rows = [
    { runtime: 'codex' },
    { runtime: 'codex', connectionCount: 2 },
    { runtime: 'hermes', connectionCount: 0 },
  ];
  const status: Partial<FullStatus> = {
    runtimes: rows as RuntimeRow[],
    integration: { installed: true, connectionRemoved: true },
  };
  // Codex has a row without a count, taken as 1, and one with 2, which makes 3. The explicit 0 of
  // Hermes stays 0, and OpenClaw gives 0 because its connection was removed although the plugin is
  // installed.
  expect(['codex', 'hermes', 'openclaw'].map((agent) => connectionCount(agent, status))).toEqual([3, 0, 0]);
});
