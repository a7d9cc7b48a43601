/** What the hosted service and this computer would answer for the account of the scripted window. */

const now = Math.floor(Date.UTC(2026, 2, 5, 10, 42) / 1000);

export const capabilities = {
  apiVersion: 'v1',
  spaceId: 'space-1',
  artifactBindingsVersion: 1,
  handoffVersion: 2,
  feedbackVersion: 1,
  onboardingVersion: 1,
  dispatchVersion: 1,
  runtimeRoutingVersion: 1,
  runtimes: ['openclaw', 'codex'],
  googleDocsFeedbackVersion: 3,
  providers: ['linear', 'clickup', 'bitbucket', 'frameio', 'websub'],
  gmailSignalsVersion: 1,
  feishuReferenceVersion: 1,
  larkReferenceVersion: 1,
  ...{ desktopConnectionsVersion: 1, workspaceSignalsVersion: 1, batchSourcesVersion: 1 },
  ...{ workspaceSelectionVersion: 1, linearTeamScopeVersion: 1 },
  githubSignalGroupsVersion: 1,
  githubSignalUpdates: true,
  connections: {
    github: { available: true, ready: true, sharedInstallations: true, fullSynchronization: true },
    gitee: { available: true },
    gitlab: { available: true },
    notion: { available: true },
    feishu: { available: true },
    lark: { available: true },
  },
};

export const snapshot = {
  connections: {
    github: { connected: true, display_name: 'octo-team' },
    notion: { connected: true, status: 'authorized', webhook_ready: true, display_name: 'Relay Labs' },
    google: { connected: true, display_name: 'drive@relay.example' },
  },
  repositories: { 7: { id: 7, repo: 'relay/webhooks', installation_id: 3 } },
  overrides: {},
  installations: { 3: { account: 'octo-team' } },
  github: { id: 1 },
  feishu_source: { app_id: 'cli_1', status: 'ready', display_name: 'Design reviews', permissions_ready: true },
  gitlab_local: {
    instances: [{ instance: 'git.relay.internal', enabled: true }],
    tracked: [],
    receiver_error: 'gitlab_poll_failed',
  },
  storage: { historySeconds: 30 * 86_400, historyItems: 1000, capacityBytes: 512 * 1_048_576 },
};

export const account = {
  user: { name: 'Robin Vale', email: 'robin@relay.example', provider: 'github' },
  plan: 'pro',
  membership: {
    plan: 'pro',
    acquisition: 'subscription',
    billingCycle: 'yearly',
    status: 'active',
    startsAt: '2026-01-15T00:00:00Z',
    expiresAt: '2027-01-15T00:00:00Z',
  },
  locale: 'en',
};

export const storage = { path: '/home/robin/.config/tavirn', bytes: 48_600_000, logBytes: 1_240_000, formatVersion: 2 };

const logTime = (seconds: number) => new Date((now - seconds) * 1000).toISOString();

export const logs = [
  { time: logTime(20), level: 'info', module: 'service', message: '服务连接成功' },
  {
    time: logTime(64),
    level: 'error',
    module: 'service',
    message: '续租请求超时',
    stage: 'renew',
    error: 'service_timeout',
    task_id: 'task-7',
  },
];

export const usage = { usage: { events: 1284 }, limits: { monthlyEvents: 5000 } };

export const rules = { revision: 4, providers: ['github'], rules: { github: 'Answer in the pull request.' } };

export const reviews = [
  {
    id: 'f1',
    roundId: 'r1',
    captureKind: 'text',
    collaborationTitle: 'Pricing page, second round',
    createdAt: (now - 2640) * 1000,
  },
];
