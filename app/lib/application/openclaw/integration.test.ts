import { expect, test, vi } from 'vitest';
import { Failure } from '../../contracts/failure.js';
import type { PluginUpdate } from '../../contracts/openclaw/plugin-update.js';
import type { IntegrationRecord } from '../../contracts/profile.js';
import type { PluginsSection } from '../../domain/openclaw/plugin-policy.js';
import type { OpenClawHost } from '../../host/openclaw/openclaw-host.js';
import { createOpenClawIntegration } from './integration.js';

const account = { baseURL: 'https://a.b', spaceId: 's', mode: 'self', agentVersion: '2026.4.23' } as const;
const loaded = { installed: true, version: 2, installationId: 'i', enabled: true, runtimeGeneration: 1 };
const connection = { version: 1, socket: '/agent.sock', service: 'https://a.b', space: 's', installationId: 'i' };
const enabled = { entries: { 'tavirn-origin': { enabled: true } } };

/** A desktop beside an OpenClaw that says what it is told to. */
function desktop(record: IntegrationRecord = loaded, change: Partial<OpenClawHost> = {}) {
  const state = {
    integration: record,
    epoch: 1,
    now: 100_000,
    trace: 'before',
    version: account.agentVersion as string,
  };
  const steps: string[] = [];
  const plugins = vi.fn(async (): Promise<PluginsSection> => enabled);
  const install = vi.fn(async (): Promise<IntegrationRecord> => ({ ...loaded, installationId: 'new' }));
  const host = {
    trace: async () => state.trace,
    available: () => true,
    socket: () => connection.socket,
    plugins,
    version: async () => state.version,
    linked: async () => true,
    readConnection: async () => connection,
    reload: async () => ({ reloadRequired: false, reloadIssue: null, runtimeGeneration: 2, reloadWarning: null }),
    bundled: async () => ({ source: '/bundled' }),
    download: async () => ({ source: '/downloaded' }),
    detect: async () => void steps.push('detect'),
    install,
    confirmBackup: async (id: string) => void steps.push(`confirm ${id}`),
    ...change,
  };
  const updates = vi.fn(async (): Promise<PluginUpdate | null> => null);
  const integration = createOpenClawIntegration({
    captureContext() {
      const { epoch } = state;
      const current = () => {
        if (state.epoch !== epoch) throw new Failure('selected_service_or_space_changed');
        return { ...account, integration: state.integration };
      };
      return { owner: current(), epoch, revision: 1, scope: 'me', signal: undefined, current, assertCurrent: current };
    },
    host: host as unknown as OpenClawHost,
    searchPathKnown: async () => {},
    updates,
    updateSnapshot: () => null,
    reserve: async () => ({
      pause: async () => void steps.push('pause'),
      release: () => void steps.push('release'),
    }),
    async saveIntegration(_context, result) {
      state.integration = result;
    },
    saveVersion: async (_context, version) => void steps.push(`save ${version}`),
    capabilities: async () => ({}),
    diagnostics: vi.fn(),
    changed: () => {},
    log: async () => {},
    now: () => 0,
    steady: () => state.now,
  });
  return { ...integration, state, steps, plugins, install, updates };
}

test.each<[Partial<OpenClawHost>, string | undefined]>([
  [{}, undefined],
  [{ plugins: async () => ({ ...enabled, deny: ['tavirn-origin'] }) }, 'openclaw_hook_permission_denied'],
  [{ linked: async () => false }, 'openclaw_connection_binding_stale'],
  [{ readConnection: async () => ({ ...connection, socket: '/x' }) }, 'openclaw_connection_binding_stale'],
  [{ readConnection: async () => ({ ...connection, space: 'x' }) }, 'openclaw_connection_binding_stale'],
  [{ readConnection: async () => ({ ...connection, installationId: 'x' }) }, 'openclaw_connection_binding_stale'],
  [{ plugins: () => Promise.reject(new Error('/a/path')) }, 'openclaw_hook_policy_unknown'],
])('an inspection %# tells %s', async (change, error) => {
  const { execute, health } = desktop(loaded, change);
  expect((await execute({ action: 'status' })).error).toBe(error);
  expect(health()?.result.error).toBe(error);
});

test('an OpenClaw that has updated itself is asked for what its new version needs', async () => {
  const { execute, state, steps } = desktop();
  state.version = 'OpenClaw 2026.4.24';
  expect(await execute({ action: 'status' })).toMatchObject({ error: 'openclaw_hook_permission_denied' });
  expect(steps).toEqual(['save OpenClaw 2026.4.24']);
});

test('what an inspection found holds until the record changes', async () => {
  const { execute, health, state } = desktop();
  await execute({ action: 'status' });
  expect(health()).toMatchObject({ binding: 'me' });
  state.integration = { ...loaded };
  expect(health()).toBeNull();

  const slow = desktop(loaded, { linked: async () => ((slow.state.integration = { ...loaded }), true) });
  await expect(slow.execute({ action: 'status' })).rejects.toThrow('connection_operation_in_progress');
});

test('whoever asks during an inspection shares it, unless something has changed', async () => {
  const { execute, health, doubt, plugins, state } = desktop();
  const ask = () => execute({ action: 'status' });
  await Promise.all([ask(), ask(), ask()]);
  expect(plugins).toHaveBeenCalledOnce();

  for (const change of [() => (state.trace = 'after'), () => (state.integration = { ...loaded }), doubt]) {
    let answer!: (section: PluginsSection) => void;
    plugins.mockClear().mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
    const outdated = ask().catch(() => {});
    await vi.waitFor(() => expect(plugins).toHaveBeenCalledOnce());
    change();
    plugins.mockResolvedValueOnce({ ...enabled, deny: ['tavirn-origin'] });
    expect(await ask()).toMatchObject({ error: 'openclaw_hook_permission_denied' });
    answer(enabled);
    await outdated;
    expect(health()?.result).toHaveProperty('error');
  }
});

test('an OpenClaw in order is asked again only for a reason, one in trouble at every look', async () => {
  const { keepInspected, doubt, plugins, state } = desktop();
  const asks = async () => {
    plugins.mockClear();
    await keepInspected();
    return plugins.mock.calls.length > 0;
  };
  expect(await asks()).toBe(true);
  for (const reason of [
    () => (state.integration = { ...loaded }),
    () => (state.trace = 'after'),
    () => (state.now += 30 * 60_000),
    doubt,
  ]) {
    expect(await asks()).toBe(false);
    reason();
    expect(await asks()).toBe(true);
  }
  plugins.mockResolvedValueOnce({ ...enabled, deny: ['tavirn-origin'] });
  doubt();
  expect([await asks(), await asks(), await asks()]).toEqual([true, true, false]);

  // It may change a file of its own by answering.
  plugins.mockImplementation(async () => ((state.trace += '.'), enabled));
  doubt();
  expect([await asks(), await asks(), await asks()]).toEqual([true, true, false]);
});

test('an installation pauses everything else, and shows the saved record meanwhile', async () => {
  const { execute, install, plugins, steps, state, operation } = desktop({ installed: false });
  install.mockImplementation(async () => {
    expect(operation()).toMatchObject({ kind: 'install', stage: 'waiting', running: true });
    expect(await execute({ action: 'status' })).toEqual({ installed: false });
    expect(plugins).not.toHaveBeenCalled();
    return { ...loaded, installationId: 'new' };
  });
  const result = await execute({ action: 'install' });
  expect(result).toMatchObject({ installationId: 'new', operation: { stage: 'complete', running: false } });
  expect(steps).toEqual(['detect', 'pause', 'confirm new', 'release']);

  install.mockRejectedValue(new Error('Command openclaw failed'));
  await expect(execute({ action: 'install' })).rejects.toThrow('openclaw_integration_failed');
  expect(operation()).toMatchObject({ running: false, error: 'openclaw_integration_failed' });
  expect(state.integration.installationId).toBe('new');
  expect(steps.at(-1)).toBe('release');
  await execute({ action: 'status' });
});

test('an account that changes meanwhile keeps its record', async () => {
  const { execute, install, state, steps } = desktop();
  install.mockImplementation(async () => (state.epoch++, { ...loaded, installationId: 'new' }));
  await expect(execute({ action: 'install' })).rejects.toThrow('selected_service_or_space_changed');
  expect(state.integration).toBe(loaded);
  expect(steps.at(-1)).toBe('release');
});

const offer = { available: true, planId: 'plan', checkedAt: 0 };

test('a reload loads only what is there, sound and current', async () => {
  const { execute, updates, state, steps } = desktop();
  for (const [update, code] of [
    [offer, 'openclaw_plugin_update_required'],
    [{ ...offer, needsRepair: true }, 'openclaw_plugin_not_installed'],
    [{ ...offer, error: 'openclaw_plugin_plan_invalid' }, 'openclaw_plugin_plan_invalid'],
  ] as const) {
    updates.mockResolvedValueOnce(update);
    await expect(execute({ action: 'reload' })).rejects.toThrow(code);
  }
  expect(await execute({ action: 'reload' })).toMatchObject({ runtimeGeneration: 2, enabled: true });
  expect(steps).not.toContain('pause');
  state.integration = { ...loaded, installationId: 'other' };
  await expect(execute({ action: 'reload' })).rejects.toThrow('selected_service_or_space_changed');
  state.integration = { installed: false };
  await expect(execute({ action: 'reload' })).rejects.toThrow('openclaw_plugin_not_installed');
  await expect(execute({ action: 'constructor' as 'reload' })).rejects.toThrow('invalid_integration_action');
});

test('an update installs the release that the user has seen', async () => {
  const { execute, updates, install } = desktop();
  updates.mockResolvedValue({ ...offer, distribution: 'npm', candidate: {} as PluginUpdate['candidate'] });
  await expect(execute({ action: 'update', planId: 'old' })).rejects.toThrow('openclaw_plugin_plan_changed');
  await execute({ action: 'update', planId: 'plan' });
  expect(install).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ source: '/downloaded', existingOnly: true }),
  );
});

test('an activation without an answer is looked at now and then, until OpenClaw has it', async () => {
  const { observe, state, plugins } = desktop({ ...loaded, enabled: false, activationPending: true });
  plugins.mockResolvedValueOnce({ entries: { 'tavirn-origin': { enabled: false } } });
  await observe();
  await observe();
  expect(plugins).toHaveBeenCalledOnce();
  expect(state.integration.activationPending).toBe(true);
  state.now += 30_000;
  await observe();
  expect(state.integration).toMatchObject({ activationPending: false, enabled: true });
});
