/*
 * Drives the configuration service through its one entry, execute, with fakes in memory for the
 * account, the runtimes and the packages. A command reads the manifest from the fixture's own
 * variable and writes the result back there, so a test can look at what was saved or swap it
 * halfway. The cases cover refused requests, a second connection on one installation, and updates
 * during which the installation or the account changes.
 */
import { expect, test, vi } from 'vitest';
import type { Manifest, ProfileView } from '../../contracts/profile.js';
import { createRuntimeConfigurationService, type RuntimeContext } from './runtime-configuration.js';

const claude: Manifest = {
  runtime: 'claude-code',
  instanceId: 'one',
  installationId: 'i',
  root: '/r',
  binary: '/bin/claude',
  version: '1.0.0',
  enabled: true,
};

/** An account with one installation; `leave` changes it in the middle of a command. */
function begin(manifest = claude) {
  // Stands for the account's saved state. saveManifest puts a new record here, so a second command
  // in the same test starts from the result of the first.
  let runtimes: ProfileView['runtimes'] = { one: manifest };
  let current = true;
  const assertCurrent = () => {
    if (!current) throw new Error('selected_service_or_space_changed');
  };
  const owner = () => ({ baseURL: 'https://s', spaceId: 'sp', runtimes });
  // Reading the owner checks the context first, as the service relies on: after leave(), both
  // current() and assertCurrent() throw.
  const context = { scope: 'account', epoch: 1, assertCurrent, current: () => (assertCurrent(), owner()) };
  const persisted: Manifest[] = [];
  const native = {
    summary: vi.fn(async () => [{ hosts: { cli: 2 } }] as any),
    detect: async () => ({ binary: '/new/claude', version: '2.0.0' }),
    home: async () => undefined,
    installers: { 'claude-code': vi.fn(async () => ({ ...claude, version: '2.0.0', installationId: 'i' })) },
    wired: vi.fn(async () => true),
    activateHermesPlugin: vi.fn(),
  };
  const candidate = { version: '0.2.0', integrity: 'sha512-x', compatible: true };
  const packages = {
    installedVersion: async () => '0.1.10',
    check: vi.fn(async () => ({ status: 'available' as const, candidate })),
    stage: vi.fn(async () => '/release'),
    apply: vi.fn(async (applied: Manifest) => ({ ...applied, pluginVersion: '0.2.0' })),
    repair: async () => '/source',
  };
  const service = createRuntimeConfigurationService({
    captureContext: () => context as unknown as RuntimeContext,
    account: { require: () => owner() as unknown as ProfileView },
    async saveManifest(_context, saved) {
      runtimes = { ...runtimes, [saved.instanceId!]: saved };
    },
    access: { setAccess: vi.fn(), runChange: async (_context, _action, task) => task() },
    runtime: native,
    packages,
    refreshUpdates: vi.fn(async () => ({ status: 'current' as const })),
    host: {
      version: () => '0.3.0',
      node: () => '/tavirn',
      installationOptions: () => ({}),
      persistManifest: async (saved: Manifest) => void persisted.push(saved),
    } as any,
  });
  return {
    native,
    packages,
    persisted,
    ask: (action: string, input: object = {}, selected = false): Promise<any> =>
      service.execute({ action, runtime: 'claude-code', ...input }, selected),
    saved: () => runtimes!.one!,
    leave: () => (current = false),
    // An equal copy under the same id. The service compares manifests by identity, so the copy
    // counts as a changed installation.
    replace: () => (runtimes = { one: { ...manifest } }),
  };
}

// A row fails before anything is persisted. The install-connection row is refused because
// `selected` is false, the toggle of 'one' because `enabled` is no boolean. 'constructor' exists
// on the prototype of any plain object, so that row holds the lookup to own properties. The last
// row has the right version but another revision, which is enough to refuse the update.
test.each<[string, object, string]>([
  ['install-connection', {}, 'invalid_runtime_action'],
  ['delete', {}, 'invalid_runtime_action'],
  ['detect', { runtime: 'openclaw' }, 'invalid_runtime_action'],
  ['install', { instanceId: 'two' }, 'runtime_instance_unavailable'],
  ['toggle', { instanceId: 'one' }, 'runtime_instance_unavailable'],
  ['toggle', { instanceId: 'constructor', enabled: true }, 'runtime_instance_unavailable'],
  ['check-update', { instanceId: 'one', runtime: 'codex' }, 'runtime_instance_unavailable'],
  ['update', { instanceId: 'one', version: '0.2.0', revision: 'sha512-old' }, 'plugin_update_changed'],
])('%s with %j: %s', async (action, input, code) => {
  const { ask, persisted } = begin();
  await expect(ask(action, input)).rejects.toThrow(code);
  expect(persisted).toEqual([]);
});

test('a second kind of connection needs no installer, and the first goes on receiving', async () => {
  // The saved manifest has no connections yet, so the summary's count for cli is what turns cli
  // into a legacy connection beside the new desktop one.
  const { ask, native, saved } = begin();
  const candidate = { kind: 'desktop', binary: '/new/claude' };
  expect(await ask('install-connection', { candidate }, true)).toEqual({ connectionId: 'one:desktop' });
  expect(native.installers['claude-code']).not.toHaveBeenCalled();
  expect(saved().connections).toMatchObject({
    cli: { enabled: true, legacy: true },
    desktop: { enabled: true, verified: false, binary: '/new/claude', version: '2.0.0' },
  });

  // With the settings no longer leading to the installation, the same request runs the installer
  // once. The connection is already known, hence `existing`, and both connections outlive the
  // installer's bare manifest.
  native.wired.mockResolvedValue(false);
  const again = await ask('install-connection', { candidate }, true);
  expect(again).toEqual({ connectionId: 'one:desktop', existing: true });
  expect(native.installers['claude-code']).toHaveBeenCalledOnce();
  expect(Object.keys(saved().connections!)).toEqual(['cli', 'desktop']);
});

test('updates what was shown, unless the installation has changed or the account has gone', async () => {
  const shown = { instanceId: 'one', version: '0.2.0', revision: 'sha512-x' };
  const { ask, saved } = begin();
  await ask('update', shown);
  expect(saved().pluginVersion).toBe('0.2.0');

  // The swap happens while the release is looked up, so the command must stop before it downloads
  // anything.
  const changing = begin();
  changing.packages.check.mockImplementationOnce(async () => {
    changing.replace();
    return { status: 'available' as const, candidate: { version: '0.2.0', integrity: 'sha512-x', compatible: true } };
  });
  await expect(changing.ask('update', shown)).rejects.toThrow('runtime_instance_unavailable');
  expect(changing.packages.stage).not.toHaveBeenCalled();

  // Here the account goes during the download. The folder is there, but the check after staging
  // keeps it from being applied.
  const leaving = begin();
  leaving.packages.stage.mockImplementationOnce(async () => {
    leaving.leave();
    return '/release';
  });
  await expect(leaving.ask('update', shown)).rejects.toThrow('selected_service_or_space_changed');
  expect(leaving.packages.apply).not.toHaveBeenCalled();
});
