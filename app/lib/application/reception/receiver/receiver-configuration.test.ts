/*
 * Runs the configuration writer with its real file host in a temporary folder and reads back the
 * JSON it leaves there. The cases cover a command before any start, a start with routes, an
 * instance that the service can't reach, and a command that meets a launch. `scene` gives the
 * writer one mutable owner and one mutable reception object, so a test can change the situation
 * while a call is under way.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import type { BridgeConfiguration } from '../../../contracts/bridge.js';
import type { Profile } from '../../../contracts/profile.js';
import { createReceiverConfigurationHost } from '../../../host/reception/receiver-configuration.js';
import { createReceiverConfiguration } from './receiver-configuration.js';

const ready = { installed: true, version: 2, enabled: true };
const routing = { runtimeRoutingVersion: 1, runtimes: ['openclaw', 'codex'] };

function scene(profile: Partial<Profile>, caps: Record<string, unknown> | null) {
  const folder = temporaryFolder();
  const owner = { baseURL: 'https://service.example', spaceId: 'space', deviceId: 'device', ...profile };
  const reception = { pushEnabled: true, receivedEnabled: false, launching: null as Promise<void> | null };
  const file = join(folder, 'bridge.json');
  const config = createReceiverConfiguration({
    captureContext: () => ({
      owner,
      epoch: 0,
      revision: 0,
      scope: '',
      signal: undefined,
      assertCurrent: () => {},
      current: () => owner,
    }),
    capabilities: () => caps,
    reception: () => reception,
    host: createReceiverConfigurationHost({ file: () => file, node: () => '/node', helper: () => '/driver' }),
    // Changes the very object that `current()` returns, so the writer sees the agent when it reads
    // the owner again.
    detectAgent: async () => void (owner.agent = '/bin/openclaw'),
  });
  const read = () => JSON.parse(readFileSync(file, 'utf8')) as BridgeConfiguration;
  return { folder, reception, config, file, read };
}

// With capabilities null, each feature falls back to off and the handoff version to 0.
test('before the first start a command gets the agent that is found, and no feature', async () => {
  const { config, file, read } = scene({}, null);
  await expect(config()).resolves.toBe(file);
  expect(read()).toMatchObject({
    handoff_version: 0,
    origin_service: '',
    route_public_key: null,
    openclaw_bin: '/bin/openclaw',
    openclaw_paused: false,
    runtime_ids: [],
    google_docs_feedback: false,
    workspace_feedback: false,
  });
  // The key must be missing altogether, not merely true or false.
  expect(readFileSync(file, 'utf8')).not.toContain('notifications_enabled');
});

test('a start writes who may receive where, and puts every manifest right', async () => {
  const folder = temporaryFolder();
  const instance = (id: string, more = {}) => ({
    [id]: { runtime: 'codex', instanceId: id, root: join(folder, id), enabled: true, ...more },
  });
  const connections = { cli: { enabled: true, verified: true }, desktop: { enabled: true } };
  // One instance for each case: `one` has connections, `two` has none, `off` is disabled, and
  // `unknown` has a runtime that isn't native and so gets no manifest.
  const runtimes = {
    ...instance('one', { connections }),
    ...instance('two'),
    ...instance('off', { enabled: false }),
    ...instance('unknown', { runtime: 'other' }),
  };
  const caps = { ...routing, googleDocsFeedbackVersion: 3, workspaceSignalsVersion: 1, providers: ['linear'] };
  const profile = { agent: '/bin/openclaw', integration: ready, runtimes, notificationsReset: true };
  const { config, read } = scene(profile, caps);
  await config({ openClaw: false, instances: ['one', 'two'] });
  const manifest = (id: string) => join(folder, id, 'manifest.json');
  // `one` may use `cli` only, since its desktop connection isn't verified. `one` and `two` share a
  // runtime, which is listed once.
  expect(read()).toMatchObject({
    openclaw_paused: true,
    runtime_ids: ['codex'],
    runtime_connection_hosts: { one: ['cli'], off: [] },
    runtime_manifests: { one: manifest('one'), two: manifest('two'), off: manifest('off') },
    google_docs_reference_version: 3,
    workspace_feedback: true,
    notifications_enabled: false,
  });
  // A start writes the manifest of a disabled instance too, so that its file says it is off.
  expect(JSON.parse(readFileSync(manifest('off'), 'utf8'))).toEqual(runtimes.off);

  // Without routes OpenClaw counts by its integration, which is ready here, and only the manifests
  // of routed instances are named: `off` drops out.
  await config();
  expect(read()).toMatchObject({ openclaw_paused: false, runtime_ids: ['openclaw', 'codex'] });
  expect(Object.keys(read().runtime_manifests)).toEqual(['one', 'two']);
});

// The capabilities are empty, so routing is off and the enabled instance can't be routed; no
// OpenClaw integration makes up for it. The error comes before anything is written.
test('a command needs an agent that the service can reach', async () => {
  const runtimes = { one: { runtime: 'codex', instanceId: 'one', root: '/nowhere', enabled: true } };
  const { config, file } = scene({ runtimes }, {});
  await expect(config()).rejects.toThrow('runtime_service_upgrade_required');
  expect(existsSync(file)).toBe(false);
});

test('a command leaves the configuration alone until the Bridge that is being launched has read it', async () => {
  const { config, reception, read } = scene({ agent: '/bin/openclaw', integration: ready }, routing);
  let wasRead!: () => void;
  // Not awaited: the call has passed its look at `launching`, still null, and is held at its first
  // await until this test yields.
  const command = config();
  // The launch begins while the command is on its way to the file.
  reception.launching = new Promise((done) => {
    wasRead = () => {
      reception.launching = null;
      done();
    };
  });
  await config({ openClaw: false, instances: [] });
  // Gives the command time to write too early if it were to ignore the launch. The file must still
  // hold the start's `openclaw_paused: true`.
  await new Promise((done) => setTimeout(done, 50));
  expect(read().openclaw_paused).toBe(true);
  wasRead();
  await command;
  expect(read().openclaw_paused).toBe(false);
});
