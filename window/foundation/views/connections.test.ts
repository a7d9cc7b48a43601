import { expect, test } from 'vitest';
import type { Capabilities } from '../../../app/lib/contracts/account.js';
import type { FullStatus, RuntimeRow } from '../../../app/lib/contracts/desktop-status.js';
import type { ConnectionsState } from '../../../app/lib/contracts/sources/connections-state.js';
import { snapshot } from '../../../test/support/window/scripted/account-data.js';
import { errorText } from '../errors.js';
import { runtimeConnectionSummary, targetStatusLabel } from './connections.js';
import { membershipSummary } from './membership.js';
import { openClawCardState } from './openclaw-card.js';
import { platformConnections } from './platform-connections.js';

const installed = { installed: true, enabled: true, version: 2 };
const openClaw: Partial<FullStatus> = {
  agent: '/usr/bin/openclaw',
  agentVersion: 'OpenClaw 2026.4.24',
  integration: installed,
};

test.each<[object, Record<string, string>, Record<string, boolean>, string, string]>([
  [openClaw, {}, {}, '已接入', '管理连接'],
  [{ ...openClaw, busy: true }, {}, {}, '正在处理事件', '管理连接'],
  [{ ...openClaw, openClawPaused: true }, {}, {}, '已暂停', '继续接入'],
  [openClaw, {}, { integration: true }, '接入中', '查看进度'],
  [{ ...openClaw, integrationOperation: { running: true, kind: 'update' } }, {}, {}, '更新中', '查看进度'],
  [{ ...openClaw, agentVersion: '2026.3.7-beta.1' }, {}, {}, '检测失败', '继续接入'],
  [{ ...openClaw, integration: { ...installed, version: 1 } }, {}, {}, '需要处理', '修复连接'],
  [openClaw, { agentCheck: '没有回应' }, {}, '需要处理', '继续接入'],
  [{ ...openClaw, integration: { ...installed, activationPending: true } }, {}, {}, '待确认启用', '继续接入'],
  [{ ...openClaw, integration: { ...installed, reloadRequired: true } }, {}, {}, '待生效', '继续接入'],
  [{ ...openClaw, integration: { installed: false } }, {}, {}, '待安装插件', '继续接入'],
  [{}, {}, {}, '待接入', '立即接入'],
])('the OpenClaw card, case %#', (status, errors, busy, label, cta) => {
  expect(openClawCardState(status, errors, busy)).toMatchObject({ label, cta });
});

test.each<[object[], { error: string } | undefined, string]>([
  [[], undefined, '待接入'],
  [[{ enabled: false, ready: true }], undefined, '已暂停'],
  [[{ enabled: true, ready: true }, { enabled: true }], undefined, '部分实例待连接'],
  [[{ enabled: true, error: 'runtime_busy' }], undefined, '忙碌中'],
  [[{ enabled: true, ready: true }], { error: 'codex_daemon_timeout' }, '需要处理'],
  [[{ enabled: true, ready: true, execution: { phase: 'waiting_user' } }], undefined, '等待确认'],
  [[{ enabled: true, ready: true }], undefined, '已接入'],
])('the connections of a runtime, case %#', (connections, channel, label) => {
  expect(runtimeConnectionSummary(connections as RuntimeRow[], channel).label).toBe(label);
});

test.each([
  [{ target_type: 'lark', status: 'done' }, '已送回原对话'],
  [{ target_type: 'feishu', status: 'uncertain', last_error: 'runtime_waiting_user' }, '通知待核查'],
  [{ target_type: 'codex', status: 'running', wait_reason: 'runtime_waiting_user' }, '等待原对话授权'],
  [{ target_type: 'openclaw', status: 'pending', received_at: 1 }, '等待送回原对话'],
  [{ target_type: 'codex', status: 'constructor' }, 'constructor'],
])('the delivery %o reads %s', (target, label) => {
  expect(targetStatusLabel(target)).toBe(label);
});

const cardOf = (
  id: string,
  state: ConnectionsState,
  capabilities?: Partial<Capabilities>,
  errors?: Record<string, string>,
) => platformConnections(state, capabilities, errors).find((card) => card.id === id);

test('shows the platforms that the service offers', () => {
  const ids = (capabilities: Partial<Capabilities>) => platformConnections(null, capabilities).map(({ id }) => id);
  expect(ids({})).toEqual(['github', 'feishu', 'lark', 'notion', 'system-notifications', 'gitee', 'gitlab']);
  const all = {
    googleDocsFeedbackVersion: 2,
    gmailSignalsVersion: 1,
    workspaceSignalsVersion: 1,
    batchSourcesVersion: 1,
    providers: ['linear', 'frameio', 'clickup', 'websub'],
  };
  expect(ids(all).slice(4, -2)).toEqual([
    'google',
    'system-notifications',
    'gmail',
    'linear',
    'clickup',
    'frameio',
    'websub',
  ]);
});

const authorized = {
  connections: { github: { connected: true, authorization: { status: 'authorized', login: 'octo' } } },
};
const gitlab = (errors: string[], enabled = true) => ({
  gitlab_local: {
    instances: [{ instance: 'git.one', enabled }],
    tracked: errors.map((error) => ({ instance: 'git.one', error })),
  },
});

test.each<[string, ConnectionsState, object]>([
  ['github', snapshot, { status: '已接入', ready: true, scope: '1 个接收仓库' }],
  ['github', authorized, { status: '待同步', tone: 'warning', cta: '继续接入', identity: '@octo' }],
  [
    'github',
    { github_approval_pending: true },
    { status: '待审批', issue: '正在等待组织管理员批准，批准后可同步数据。' },
  ],
  ['github', { ...snapshot, github: {} }, { status: '需要处理', issue: '官方 GitHub 接入尚未完成配置。' }],
  ['github', { ...snapshot, overrides: { 'id:7': { disabled: true } } }, { status: '已暂停接收', ready: false }],
  [
    'lark',
    { lark_source: { app_id: 'cli_1', connection: 'failed' } },
    { status: '需要处理', issue: errorText('lark_websocket_failed') },
  ],
  ['gitlab', gitlab(['', 'gone']), { status: '部分异常', ready: true, attention: true }],
  ['gitlab', gitlab(['gone']), { status: '需要处理', ready: false }],
  ['gitlab', gitlab([], false), { status: '已暂停接收', tone: 'neutral' }],
  [
    'system-notifications',
    { connections: { 'mac-notifications': { enabled: true }, 'iphone-notifications': { enabled: true, ready: true } } },
    { identity: 'iPhone', ready: true },
  ],
])('the card of %s, case %#', (id, state, card) => {
  expect(cardOf(id, state)).toMatchObject(card);
});

test.each([
  [{ plan: 'Start' }, { plan: 'free', label: 'Free', statusLabel: '基础方案', validity: 'Free 方案' }],
  [
    { membership: { plan: 'partner', acquisition: 'lifetime', expiresAt: null } },
    { label: '共创伙伴', sourceLabel: '一次性买断', validity: '长期有效' },
  ],
  [{ plan: 'team' }, { label: 'team', sourceLabel: '获取方式待读取' }],
  [{}, { plan: '', label: '套餐待读取' }],
])('the membership %o', (account, summary) => {
  expect(membershipSummary(account)).toMatchObject(summary);
});
