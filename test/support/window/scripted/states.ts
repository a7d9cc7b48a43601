/*
 * Defines the desktop statuses in which the window can be opened, each built by spreading a
 * simpler one and overriding what differs. The chain runs from signed out through a new account to
 * one that is receiving events, and the named states branch off from these. Later spreads win, so
 * the order inside an entry matters. The objects are shared by everyone who imports them and must
 * be copied before a change. The two startup entries only hold a valid status; what the page sees
 * there is decided by the scripted main process.
 */
import type { DesktopStatus, FullStatus, ServiceStatus } from '../../../../app/lib/contracts/desktop-status.js';
import type { Preferences } from '../../../../app/lib/contracts/preferences.js';
import type { ReceiverHealth, ServiceHealth } from '../../../../app/lib/contracts/reception/receiving.js';
import { integration } from './agent-data.js';

/**
 * The base for every state; preferences from the page's address are laid over it when a state is
 * opened.
 */
const preferences: Preferences = { theme: 'system', locale: 'en', sidebarCollapsed: false, launchAtLogin: false };

/**
 * Builds a fresh record with no errors and no times, so only the service state tells the results
 * apart.
 */
const health = (state: ServiceHealth['state']): ReceiverHealth => ({
  service: { state, error: '', stage: '', lastSuccessAt: null, lastReceiveAt: null, lastErrorAt: null },
  channels: {},
});

/**
 * Spells out every field in its quiet value, so the states built from it need to name only their
 * differences. The second number in `changeScope` equals `authorizationRevision`, here 1.
 */
const signedOut: FullStatus = {
  preferences,
  preferencesError: '',
  startupError: '',
  locale: 'en',
  nativePluginUpdates: {},
  pluginUpdateBlocked: false,
  openClawPaused: false,
  storageRecovery: null,
  serviceStatus: { phase: 'normal', version: 1, message: '', startsAt: null, endsAt: null },
  platform: 'linux',
  helpURL: '',
  connected: false,
  loginChecking: false,
  authorizationRevision: 1,
  changeScope: '["",1,1]',
  accountScope: '',
  loginRequired: false,
  loginCheckFailed: false,
  internalConfiguration: false,
  integration: { installed: false },
  pluginUpdate: null,
  integrationOperation: null,
  credentialError: '',
  agent: '',
  running: false,
  paused: false,
  starting: false,
  busy: false,
  pairing: false,
  authorizationCompleting: false,
  authorizationError: '',
  version: '0.1.0',
  bridgeVersion: '',
  runtimes: [],
  domainAgents: [],
  dataCaptureError: '',
  onboardingComplete: false,
  setupPrepared: false,
  notificationsReset: false,
  localLark: { configured: false, appId: '' },
  localFeishu: { configured: false, appId: '' },
  stopping: false,
  quitting: false,
  runtimeError: '',
  reconnecting: false,
  pushState: 'disabled',
  receiverHealth: health('checking'),
  receiveEstablished: false,
  receivingRetry: null,
  stoppedByUser: false,
  pushHealth: null,
  receivingFailure: null,
  updateAvailable: false,
  registration: null,
};

/**
 * 64 characters long; it appears in the account's scope, in `changeScope` and in the path of the
 * recovery state, which therefore agree.
 */
const accountScope = 'a1'.repeat(32);

/**
 * Signed in, but with no runtimes and setup not done. The revision rises to 2 and `changeScope` is
 * rebuilt with it, so changes published for this account carry a different scope from those before
 * the login.
 */
export const newAccount: FullStatus = {
  ...signedOut,
  connected: true,
  authorizationRevision: 2,
  changeScope: JSON.stringify([accountScope, 2, 1]),
  accountScope,
  baseURL: 'https://tavirn.example',
  spaceId: 'space-1',
  deviceId: 'device-1',
  mode: 'official',
};

/**
 * The normal working state, and the base for most of the named ones. Its flags have to agree with
 * each other: running, connected, established and healthy together. The single runtime counts two
 * sessions, both under `cli`. A state that breaks one of these overrides only the fields
 * concerned, as `failed` does with `running` and `runtimeError`.
 */
export const receiving: FullStatus = {
  ...newAccount,
  onboardingComplete: true,
  setupPrepared: true,
  running: true,
  pushState: 'connected',
  receiveEstablished: true,
  receiverHealth: health('healthy'),
  runtimes: [
    {
      runtime: 'codex',
      instanceId: 'codex-1',
      host: 'cli',
      installed: true,
      enabled: true,
      version: '0.98.0',
      pluginVersion: '0.2.6',
      sessions: 2,
      hosts: { cli: 2 },
      connectionCount: 1,
      ready: true,
      error: '',
    },
  ],
};

/**
 * Spread after `receiving` in each OpenClaw state, where it replaces the empty `agent`.
 */
const openClaw = { agent: '/usr/local/bin/openclaw', agentVersion: 'OpenClaw 2026.3.9' };

/**
 * The end lies 45 minutes after the start. The announced state uses it unchanged on top of a
 * working window, while maintenance overrides the phase and leaves out the account fields, so code
 * that reads such a field has to check first that it is there.
 */
const planned: ServiceStatus = {
  phase: 'announced',
  version: 2,
  message: 'We’re moving to faster storage.',
  startsAt: '2026-03-06T02:00:00Z',
  endsAt: '2026-03-06T02:45:00Z',
};

/** Every state in which the window can be seen, by the name that `?state=` takes. */
export const windowStates = {
  signin: signedOut,
  pairing: { ...signedOut, pairing: true },
  authorizing: { ...signedOut, pairing: true, authorizationCompleting: true },
  'signin-failed': { ...signedOut, authorizationError: 'official_authorization_failed' },
  expired: { ...signedOut, loginRequired: true },
  offline: { ...signedOut, loginCheckFailed: true },
  internal: { ...signedOut, internalConfiguration: true },
  'credential-error': { ...signedOut, credentialError: 'secure_storage_read_failed' },
  'preferences-error': { ...receiving, preferencesError: 'local_preferences_invalid' },
  recovery: {
    ...signedOut,
    storageRecovery: {
      error: 'domain_storage_integrity_failed',
      damagedHistory: `/home/ann/.config/Tavirn/spaces/${accountScope}/data`,
    },
  },
  maintenance: {
    preferences,
    preferencesError: '',
    startupError: '',
    locale: 'en',
    serviceStatus: { ...planned, phase: 'maintenance' },
  },
  announced: { ...receiving, serviceStatus: planned },
  quickstart: newAccount,
  home: receiving,
  checking: {
    ...{ ...receiving, loginChecking: true, accountName: 'Ann Lee' },
    ...{ running: false, pushState: 'disconnected', receiveEstablished: false },
  },
  stopped: { ...receiving, running: false, paused: true, stoppedByUser: true, pushState: 'paused' },
  retrying: {
    ...receiving,
    pushState: 'degraded',
    pushHealth: { phase: 'tls', error: 'push_timeout', retryAttempt: 3, retryStartedAt: 0 },
  },
  failed: {
    ...receiving,
    running: false,
    runtimeError: 'receiver_exited_check_diagnostics',
  },
  openclaw: { ...receiving, ...openClaw, integration },
  'openclaw-repair': {
    ...receiving,
    ...openClaw,
    integration: { ...integration, error: 'openclaw_plugin_other_source' },
  },
  'openclaw-installing': {
    ...receiving,
    ...openClaw,
    integration,
    integrationOperation: {
      ...{ binding: '', kind: 'install', stage: 'plugin_enable_waiting', running: true, revision: 3 },
      ...{ startedAt: 0, stageStartedAt: 0 },
    },
  },
  'plugin-updates': {
    ...receiving,
    ...openClaw,
    integration,
    pluginUpdate: {
      checkedAt: 0,
      ...{ available: true, state: 'update_available', planId: 'plan-2', installedVersion: '0.2.5', version: '0.3.0' },
      changes: ['Binds Frame.io files as soon as they are uploaded.', 'Says why a document could not be bound.'],
    },
    nativePluginUpdates: { 'codex-1': { status: 'available', version: '0.3.0', revision: 'bundled' } },
  },
  // The two that never get as far as a status.
  startup: signedOut,
  'startup-failed': signedOut,
} satisfies Record<string, DesktopStatus>;

/**
 * The names stay exact because the object is checked with `satisfies`; a type annotation of
 * `Record<string, …>` would turn this into plain `string`. A new entry above therefore becomes a
 * valid name without further work.
 */
export type WindowStateName = keyof typeof windowStates;
