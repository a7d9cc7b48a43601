import { isCode } from '../../contracts/failure.js';
import type { ReceiverHealth, ServiceHealth } from '../../contracts/reception/receiving.js';
import { isNativeRuntime } from '../runtimes/agents.js';
import { pushErrors, retryableServiceError } from './reception-state.js';

/** A line in which the Bridge says how it goes. */
export interface ReceiverLine {
  module?: string;
  status?: string;
  error?: string;
  connection_error?: string;
  stage?: string;
  task_id?: string;
  target?: string;
}

export const isAgentChannel = (module = '') => module === 'openclaw' || isNativeRuntime(module);

/** Whether a line is about the hosted service, whoever reports it. */
export const serviceError = ({ module, target, error = '' }: ReceiverLine = {}) =>
  module === 'service' || target === 'service' || retryableServiceError(error) || /^server_http_\d{3}$/.test(error);

/** The service refuses for good: going on would only ask it again and again. */
export const shouldPauseReceiverFailure = (line: ReceiverLine) =>
  Boolean(line.error) && serviceError(line) && !retryableServiceError(line.error);

/** What a failed start says about the hosted service, or nothing. */
export function startServiceError(error: unknown): string {
  const { name, message, status } = Object(error) as { name?: string; message?: string; status?: number };
  const code = message ?? '';
  if (status !== undefined && retryableServiceError(`server_http_${status}`)) return `server_http_${status}`;
  if (retryableServiceError(code) || /^server_http_\d{3}$/.test(code)) return code;
  if (code === 'invalid_service_response' || code === 'response_too_large') return 'service_response_invalid';
  if (name === 'TimeoutError' || name === 'AbortError') return 'service_timeout';
  // A connection that never opened, and one that was cut in the middle of an answer.
  const isNetwork = name === 'TypeError' && ['fetch failed', 'terminated'].includes(code);
  return isNetwork ? 'service_network_unavailable' : '';
}

const stages = new Map([
  ['receive', '领取事件'],
  ['start', '确认开始执行'],
  ['renew', '续租'],
  ['receipt', '上报投递结果'],
  ['origin', '核验来源'],
]);

const reasons = new Map([
  ['service_timeout', '请求超时'],
  ['service_dns_failed', '域名解析失败'],
  ['service_tls_failed', '安全连接校验失败'],
  ['service_proxy_failed', '代理连接失败'],
  ['service_connection_failed', '连接建立失败'],
  ['service_network_unavailable', '网络连接中断'],
  ['network_unavailable', '网络请求失败'],
  ['service_response_invalid', '服务响应异常'],
]);

/** What the log says about a line: a Chinese source text, or the bare status where there is none. */
export function receiverDiagnosticMessage(line: ReceiverLine): string {
  const { module, status, error = '', stage = '' } = line;
  if (isAgentChannel(module) && status === 'execution_finished') return '原对话调用已结束';
  if (isAgentChannel(module) && status === 'execution_enqueued') return '反馈已进入原对话队列';
  if (module === 'origin' && status === 'subscription_skipped') return '部分 PR 的实时订阅未恢复，请检查本机来源关联';
  if (module === 'push') return pushMessage(line);
  if (!error || !serviceError(line)) return status || error || '投递状态';
  const http = /^server_http_(\d{3})$/.exec(error)?.[1];
  const reason = http ? `返回 HTTP ${http}` : (reasons.get(error) ?? '请求失败');
  return (stages.get(stage) ?? '连接 Tavirn 服务') + reason;
}

function pushMessage({ status, connection_error, error }: ReceiverLine): string {
  if (status === 'connected') return '实时推送已连接';
  if (status === 'connecting') return '正在更新推送连接';
  if (status === 'degraded') return '事件检查暂未完成';
  const code = connection_error || error || '';
  const http = /^push_http_(\d{3})$/.exec(code)?.[1];
  if (http) return `推送握手失败（HTTP ${http}）`;
  const closed = /^push_closed_(\d{4})$/.exec(code)?.[1];
  if (closed) return `推送连接已关闭（${closed}）`;
  return pushErrors.get(code) ?? '实时推送正在重试';
}

interface OpenFailure {
  state: 'reconnecting' | 'error';
  error: string;
  stage: string;
  taskID: string;
  retryAttempt: number;
  retryStartedAt: string;
  lastErrorAt: string;
}

const untested = (): ServiceHealth => ({
  state: 'checking',
  error: '',
  stage: '',
  lastSuccessAt: null,
  lastReceiveAt: null,
  lastErrorAt: null,
});

/** How one running receiver gets on, as its own lines tell. */
export function createReceiverHealth(now: () => number) {
  let service = untested();
  /** By stage and task; the latest comes last. */
  const failures = new Map<string, OpenFailure>();
  const channels = new Map<string, { error: string; lastErrorAt: string }>();
  /** The Bridge reports on the service itself, so what others say of it no longer counts. */
  let explicit = false;

  const visible = () =>
    JSON.stringify([
      service.state,
      service.error,
      service.stage,
      service.retryAttempt,
      [...channels].map(([module, { error }]) => [module, error]),
    ]);

  function fail(key: string, error: string, stage: string, taskID: string, time: string) {
    const before = failures.get(key);
    const failure: OpenFailure = {
      state: retryableServiceError(error) ? 'reconnecting' : 'error',
      error,
      stage,
      taskID,
      retryAttempt: (before?.retryAttempt ?? 0) + 1,
      retryStartedAt: before?.retryStartedAt ?? time,
      lastErrorAt: time,
    };
    failures.delete(key);
    failures.set(key, failure);
    service = { ...service, ...failure };
  }

  function succeed(key: string, stage: string, taskID: string, received: boolean, time: string) {
    failures.delete(key);
    // The final receipt shows that the task did start after all.
    const start = `start:${taskID}`;
    if (stage === 'receipt' && taskID && failures.get(start)?.state === 'reconnecting') failures.delete(start);
    const healthy = { state: 'healthy', error: '', stage, retryAttempt: 0, retryStartedAt: null } as const;
    service = { ...service, ...healthy, ...[...failures.values()].at(-1), lastSuccessAt: time };
    if (received) service.lastReceiveAt = time;
  }

  return {
    reset(): void {
      service = untested();
      failures.clear();
      channels.clear();
      explicit = false;
    },

    /** True when this changed what is shown; new times alone don't. */
    observe(line: ReceiverLine): boolean {
      const before = visible();
      const time = new Date(now()).toISOString();
      const { module = '', status } = line;
      const error = isCode(line.error) ? line.error : '';
      const ofService = module === 'service';
      if (explicit && !ofService && serviceError(line)) return false;
      if (ofService && !explicit) {
        failures.clear();
        explicit = true;
      }

      const stage = line.stage || 'request';
      const taskID = /^[\w-]{1,128}$/.test(line.task_id ?? '') ? line.task_id! : '';
      const key = `${stage}:${taskID}`;
      if (error && serviceError({ ...line, error })) {
        fail(key, error, stage, taskID, time);
      } else if (status === 'healthy') {
        const speaksForService = !explicit && (module === 'openclaw' || module === 'feishu');
        const received = stage === 'receive' || (!explicit && module === 'openclaw');
        if (ofService || speaksForService) succeed(key, stage, taskID, received, time);
        channels.delete(module);
      } else if (error && (isAgentChannel(module) || module === 'feishu' || module === 'push')) {
        channels.set(module, { error, lastErrorAt: time });
      }
      return visible() !== before;
    },

    snapshot: (): ReceiverHealth => ({
      service: { ...service },
      channels: Object.fromEntries([...channels].map(([module, channel]) => [module, { ...channel }])),
    }),
  };
}
