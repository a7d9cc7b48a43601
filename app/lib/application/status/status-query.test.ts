import { expect, it } from 'vitest';
import type { FullStatus, ServiceStatus } from '../../contracts/desktop-status.js';
import type { PreferencesSnapshot } from '../../contracts/preferences.js';
import type { ProfileView } from '../../contracts/profile.js';
import { createStatusQuery, type StatusSources } from './status-query.js';

const preferences: PreferencesSnapshot = {
  preferences: { theme: 'dark', locale: 'en', sidebarCollapsed: false, launchAtLogin: true },
  preferencesError: '',
  startupError: '',
  locale: 'en',
};
const maintenance: ServiceStatus = { phase: 'maintenance', version: 3, message: '', startsAt: null, endsAt: null };
/**
 * The key and the lark secret have distinctive texts so that a test can search the finished record
 * for them.
 */
const profile: ProfileView = {
  baseURL: 'https://service.test',
  key: 'service-key',
  spaceId: 'space',
  accountId: 'account',
  mode: 'self',
  deviceId: 'device',
  integration: { installed: true, version: 2 },
  lark: { appId: 'lark-app', secret: 'lark-secret' },
};
/**
 * With no bridge and nothing starting, this counts as disconnected. The "degraded" push state
 * shows through only once a test adds a bridge.
 */
const receiver: StatusSources['receiver'] = {
  bridge: null,
  bridgeBusy: false,
  starting: null,
  startupRecovery: null,
  stopping: false,
  receivingFailure: null,
  runtimeError: '',
  reconnecting: false,
  pushEnabled: true,
  pushState: 'degraded',
  pushHealth: {},
  receiveEstablished: false,
  stoppedByUser: false,
  health: {},
};

/**
 * Passing null as the profile also turns the login off and makes the service count as official.
 * The given sources are spread last and replace whole members, so a changed receiver has to be
 * spread from the default one.
 */
function status(sources: Partial<StatusSources> = {}, current: ProfileView | null = profile) {
  return createStatusQuery({
    account: { profile: current, epoch: 4, error: '' },
    loginSession: { state: { connected: current !== null, rejected: false, revision: 2 } },
    maintenance: { state: () => maintenance },
    maintenanceActive: () => false,
    officialService: () => current === null,
    preferences: { snapshot: () => preferences },
    probes: { snapshot: () => ({ runtimes: [], loginCheckFailed: false }) },
    nativeUpdates: { snapshot: (key) => ({ codex: { key } }) },
    pluginUpdates: { snapshot: () => ({ available: true }) },
    pluginUpdateBlocked: () => false,
    openclawIntegration: { operation: null, health: null },
    officialLogin: { current: null, error: '' },
    receiver,
    captureError: () => '',
    savedAgentRecords: () => [{ id: 'agent' }] as FullStatus['domainAgents'],
    changeScope: () => 'scope',
    // Joined with spaces, the three parts become the accountScope that a test below expects.
    partition: (...parts) => parts.join(' '),
    // Together with epoch 4 this gives the key "4:binding" that the native updates receive.
    accountBinding: () => 'binding',
    showServiceConfiguration: false,
    bridgeBinary: () => '/bridge',
    socketFile: () => '/agent.sock',
    environment: { platform: 'linux', helpURL: 'https://help.test', version: '1.2.3' },
    runtimeValues: () => ({
      storageRecovery: null,
      agent: '',
      bridgeVersion: '1',
      quitRequested: false,
      updates: null,
    }),
    ...sources,
  })() as FullStatus;
}

// The comparison is exact, so any further field in the maintenance record fails the test, even
// with a bridge present.
it('says nothing but the maintenance and the preferences during maintenance', () => {
  const record = status({ maintenanceActive: () => true, receiver: { ...receiver, bridge: {} } });
  expect(record).toEqual({ serviceStatus: maintenance, ...preferences });
});

it('describes an application without an account', () => {
  expect(status({}, null)).toMatchObject({
    connected: false,
    accountScope: '',
    registration: null,
    integration: { installed: false },
    domainAgents: [],
    serviceStatus: maintenance,
    nativePluginUpdates: {},
    pluginUpdate: null,
  });
});

it('describes the account without its secrets', () => {
  const record = status();
  expect(record).toMatchObject({
    connected: true,
    accountScope: 'https://service.test space account',
    registration: { binary: '/bridge', socket: '/agent.sock', service: 'https://service.test', space: 'space' },
    integration: profile.integration,
    localLark: { configured: true, appId: 'lark-app' },
    localFeishu: { configured: false, appId: '' },
    domainAgents: [{ id: 'agent' }],
    serviceStatus: null,
    nativePluginUpdates: { codex: { key: '4:binding' } },
  });
  // Searches the whole record as text, so a secret is found in a nested field as well.
  expect(JSON.stringify(record)).not.toMatch(/service-key|lark-secret/);
});

// With the matching binding, the health result replaces the profile's integration. The running
// operation also hides the plugin update, although its source reports one.
it('shows the plugin operation of this account only', () => {
  const at = (binding: string) => ({
    operation: { binding, running: true },
    health: { binding, result: { installed: true, error: 'broken' } },
  });
  expect(status({ openclawIntegration: at('binding') })).toMatchObject({
    integration: { error: 'broken' },
    integrationOperation: { running: true },
    pluginUpdate: null,
  });
  expect(status({ openclawIntegration: at('another') })).toMatchObject({
    integration: profile.integration,
    integrationOperation: null,
  });
});

// An unreadable store must not make the whole record fail. The general code stands in only while
// there is no more exact capture error.
it('falls back when the stored agents cannot be read', () => {
  const savedAgentRecords = () => {
    throw new Error('database_locked');
  };
  expect(status({ savedAgentRecords })).toMatchObject({
    domainAgents: [],
    dataCaptureError: 'domain_capture_pending',
  });
  const captureError = () => 'domain_backup_invalid';
  expect(status({ savedAgentRecords, captureError }).dataCaptureError).toBe('domain_backup_invalid');
});

// Each row shows which condition wins: disabled beats paused, paused beats the bridge's own state,
// and a start counts only without a bridge.
it.each([
  [{ pushEnabled: false, bridge: {} }, false, 'disabled'],
  [{ bridge: {} }, true, 'paused'],
  [{ bridge: {} }, false, 'degraded'],
  [{ starting: Promise.resolve() }, false, 'connecting'],
  [{}, false, 'disconnected'],
])('with the receiver %j and paused %s, push is %s', (state, paused, expected) => {
  expect(status({ receiver: { ...receiver, ...state } }, { ...profile, paused }).pushState).toBe(expected);
});
