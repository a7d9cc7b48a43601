import { flushPromises } from '@vue/test-utils';
import { afterEach, expect, test, vi } from 'vitest';
import { buttonNamed, mounted } from '../../test/support/window/mounted.js';
import { integration } from '../../test/support/window/scripted/agent-data.js';
import { fail } from '../../test/support/window/scripted/main-process.js';
import PluginUpdate from './PluginUpdate.vue';

afterEach(() => vi.useRealTimers());

async function opened() {
  const page = await mounted(PluginUpdate, { state: 'plugin-updates' });
  buttonNamed('Plugin Update').click();
  await vi.waitFor(() => buttonNamed('Close'), 10_000);
  const updates = () =>
    page.scripted.calls.flatMap(([, ...args]) =>
      (args.at(-1) as any)?.action === 'update' ? (args.at(-1) as any) : [],
    );
  return { ...page, updates, dialog: () => document.querySelector('[role=dialog]')!.textContent };
}

test('OpenClaw comes first, and its failure keeps no other plugin from its update', async () => {
  const { scripted, updates, dialog, toasts } = await opened();
  scripted.answer('agentIntegration', ({ action }) =>
    action === 'update' ? fail('openclaw_plugin_plan_changed') : null,
  );
  buttonNamed('Update all (2)').click();
  await flushPromises();
  expect(updates().map(({ planId, instanceId }) => planId ?? instanceId)).toEqual(['plan-2', 'codex-1']);
  expect(dialog()).toContain('The plugin has been updated. Reopen or restore the original Codex thread.');
  expect(dialog()).toContain('changed');
  expect(toasts.error).not.toHaveBeenCalled();
  // Only OpenClaw is left.
  expect(buttonNamed('Update Plugin').disabled).toBe(false);
});

test('an update that a restart of OpenClaw completes says so, and notices it', async () => {
  const { scripted, store, dialog } = await opened();
  const pluginUpdate = { available: false, state: 'current' };
  const updated = { ...integration, reloadRequired: true, reloadIssue: 'openclaw_plugin_reload_unsupported' };
  scripted.answer('agentIntegration', () => {
    scripted.update({ pluginUpdate, integration: updated });
    return { ...updated, pluginUpdate, operation: null };
  });
  buttonNamed('Update all (2)').click();
  await flushPromises();
  const restart = () => dialog().match(/Restart OpenClaw/g);
  expect(restart()).toHaveLength(1);
  expect(dialog()).not.toContain('Reload the plugin');
  scripted.update({ integration });
  await store.pollStatus();
  expect(dialog()).toContain('OpenClaw has loaded the plugin');

  // Whoever opens the dialog later has no result of an update there.
  scripted.update({ integration: updated });
  await store.pollStatus();
  buttonNamed('Close').click();
  await flushPromises();
  buttonNamed('Plugin Update').click();
  await flushPromises();
  expect(restart()).toHaveLength(1);
});

test('an update waits for the work in hand, also while the dialog is closed', async () => {
  const { scripted, store, updates, dialog } = await opened();
  scripted.update({ busy: true });
  await store.pollStatus();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  buttonNamed('Update all (2)').click();
  await vi.advanceTimersByTimeAsync(3000);
  expect(dialog()).toContain('Processing feedback; updates will continue');
  buttonNamed('Continue in background').click();
  expect(updates()).toHaveLength(0);
  scripted.update({ busy: false });
  await vi.advanceTimersByTimeAsync(1000);
  expect(updates()).toHaveLength(2);
});

test('another account stops the run', async () => {
  const { scripted, store, updates } = await opened();
  scripted.update({ pluginUpdateBlocked: true });
  await store.pollStatus();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  buttonNamed('Update all (2)').click();
  await vi.advanceTimersByTimeAsync(0);
  scripted.update({ pluginUpdateBlocked: false, authorizationRevision: 9 });
  await store.pollStatus();
  await vi.advanceTimersByTimeAsync(5000);
  expect(updates()).toHaveLength(0);
});

test('a plugin that another account has installed is said so', async () => {
  const { scripted, store, dialog } = await opened();
  scripted.update({
    integration: { ...integration, error: 'openclaw_connection_binding_stale' },
    pluginUpdate: { available: false, needsRepair: true },
  });
  await store.pollStatus();
  expect(dialog()).toContain('tied to another account');
});
