import { expect, test } from 'vitest';
import type { FullStatus } from '../../../app/lib/contracts/desktop-status.js';
import { pushErrors } from '../../../app/lib/domain/reception/reception-state.js';
import { localize } from '../translation.js';
import { receiverProblem } from './receiver-problem.js';
import { receivingBadge, receivingControl } from './receiving.js';

const running: Partial<FullStatus> = {
  connected: true,
  running: true,
  pushState: 'connected',
  receiveEstablished: true,
};
const failure = { target: 'service', error: 'server_http_404' };

test.each<[string, object, string, string]>([
  ['receiving', running, '正在接收', '停止接收'],
  ['connected, nothing confirmed yet', { ...running, receiveEstablished: false }, '正在连接', '取消连接'],
  ['push still connecting', { ...running, pushState: 'connecting' }, '正在连接', '取消连接'],
  ['push lost', { ...running, pushState: 'degraded' }, '正在重连', '停止接收'],
  ['paused but still running', { ...running, paused: true }, '正在停止', '正在停止…'],
  ['failed and still running', { ...running, receivingFailure: failure }, '正在停止', '正在停止…'],
  ['quitting', { ...running, quitting: true, stopping: true }, '正在退出', '正在退出…'],
  ['starting', { connected: true, starting: true }, '正在连接', '正在开启…'],
  [
    'starting again after a failure',
    { connected: true, starting: true, receivingRetry: { error: 'service_timeout', attempt: 2, nextRetryAt: 0 } },
    '正在重连',
    '停止接收',
  ],
  ['stopped by the user', { connected: true, paused: true, stoppedByUser: true }, '接收已停止', '开始接收'],
  ['failed', { connected: true, runtimeError: 'receiver_start_failed' }, '需要处理', '开始接收'],
  ['never started', { connected: true }, '未启用接收', '开始接收'],
  ['signed out', {}, '尚未连接', '开始接收'],
])('%s', (_name, given, badge, control) => {
  const status = given as Partial<FullStatus>;
  expect([receivingBadge(status).text, receivingControl(status).label]).toEqual([badge, control]);
  // What is on its way must not look like trouble.
  expect(receivingBadge(status).underway ?? false).toBe(/^正在(?!接收)/.test(badge));
});

test('the first start completes the setup, later ones only start', () => {
  expect(receivingControl({ connected: true }).method).toBe('completeSetup');
  expect(receivingControl({ connected: true, setupPrepared: true }).method).toBe('start');
});

const noAgent = {
  connected: true,
  runtimeError: 'available_agent_required',
  integration: { reloadRequired: true, reloadIssue: 'openclaw_plugin_reload_unsupported' },
};

test.each<[string, object, object | null]>([
  ['nothing while all is well', running, null],
  ['nothing while signed out', { ...running, connected: false, runtimeError: 'x' }, null],
  ['nothing while paused', { ...running, paused: true, reconnecting: true }, null],
  ['a fault that stays', { connected: true, runtimeError: 'plugin_gone' }, { id: 'runtime', reason: 'plugin_gone' }],
  [
    'an agent that is missing, while it waits for one',
    { connected: true, receivingRetry: { error: 'available_agent_required', attempt: 2, nextRetryAt: 0 } },
    { id: 'runtime', reason: 'available_agent_required' },
  ],
  [
    'an OpenClaw that has to be restarted, where it is the only agent',
    noAgent,
    { id: 'runtime', reason: 'openclaw_plugin_reload_unsupported' },
  ],
  [
    'a missing agent, where that OpenClaw is switched off',
    { ...noAgent, openClawPaused: true },
    { id: 'runtime', reason: 'available_agent_required' },
  ],
  [
    'a push connection that comes back by itself',
    { ...running, pushState: 'degraded', pushHealth: { phase: 'tls', error: 'push_timeout', retryAttempt: -1 } },
    { id: 'push', detail: '安全连接 · 连接超时，正在自动重试。', retrying: true, retryAttempt: 1 },
  ],
  [
    'a push connection that was refused',
    { connected: true, receivingFailure: { target: 'push', error: 'push_http_403', phase: 'constructor' } },
    { id: 'push', detail: '推送握手被拒绝（HTTP 403）', tone: 'danger' },
  ],
  [
    'a service that is out of reach, named by its host',
    {
      ...running,
      baseURL: 'https://tavirn.example:8443',
      runtimeError: 'network_unavailable',
      receiverHealth: { service: { state: 'reconnecting', error: 'service_timeout', stage: 'renew' } },
    },
    { id: 'service', stage: '续租', host: 'tavirn.example', retrying: true, tone: 'warning' },
  ],
  [
    'a passing fault, when nothing else explains it',
    { connected: true, runtimeError: 'network_unavailable' },
    { id: 'runtime', reason: 'network_unavailable' },
  ],
])('tells of %s', (_name, status, problem) => {
  const told = receiverProblem(status);
  if (problem) expect(told).toMatchObject(problem);
  else expect(told).toBeNull();
});

test('in English, too, the reason for another try stands in the middle of a sentence', () => {
  const detail = (error: string) =>
    receiverProblem({ ...running, pushState: 'degraded', pushHealth: { error } }, localize)!.detail;
  expect(detail('')).toBe('Real-time push notifications are currently unavailable. Retrying automatically.');
  expect(['push_http_429', ...pushErrors.keys()].map(detail).filter((text) => text.includes('..'))).toEqual([]);
});
