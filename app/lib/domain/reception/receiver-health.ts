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

const agentChannels = new Set(['openclaw', 'codex', 'claude-code', 'hermes', 'deepseek-harness', 'opencode']);
export const isAgentChannel = (module = '') => agentChannels.has(module);

/** Whether a line is about the hosted service, whoever reports it. */
export const serviceError = ({ module, target, error = '' }: ReceiverLine = {}) =>
  module === 'service' || target === 'service' || retryableServiceError(error) || /^server_http_\d{3}$/.test(error);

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
