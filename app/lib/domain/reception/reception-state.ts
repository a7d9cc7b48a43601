/** What the status record says about receiving; a missing field says nothing against it. */
interface ReceptionFacts {
  serviceStatus?: { phase?: string } | null;
  receiverHealth?: { service?: { state?: string; lastReceiveAt?: unknown } };
  receiveEstablished?: boolean;
  running?: boolean;
  paused?: boolean;
  stopping?: boolean;
  starting?: boolean;
  quitting?: boolean;
  runtimeError?: string;
  receivingFailure?: unknown;
  reconnecting?: boolean;
  pushState?: string;
}

/** True only once feedback really arrives: a ticket or a request alone never counts as a connected push channel. */
export function receptionReady(facts: ReceptionFacts = {}): boolean {
  const { pushState, receiveEstablished } = facts;
  const service = facts.receiverHealth?.service;
  if (facts.serviceStatus?.phase === 'maintenance' || !facts.running) return false;
  if (facts.paused || facts.stopping || facts.starting || facts.quitting || facts.reconnecting) return false;
  if (facts.runtimeError || facts.receivingFailure) return false;
  if (['checking', 'error', 'reconnecting'].includes(service?.state ?? '')) return false;
  if (!pushState || pushState === 'disabled') return receiveEstablished !== false;
  return pushState === 'connected' && (receiveEstablished ?? Boolean(service?.lastReceiveAt));
}

const retryableService = new Set([
  'rate_limited',
  'service_status_unavailable',
  'dovra_unavailable',
  'network_unavailable',
  'service_timeout',
  'service_dns_failed',
  'service_tls_failed',
  'service_proxy_failed',
  'service_connection_failed',
  'service_network_unavailable',
  'service_response_invalid',
]);

/** A failure of the hosted service that passes by itself. */
export const retryableServiceError = (code = '') =>
  retryableService.has(code) || /^server_http_(408|425|429|5\d\d)$/.test(code);

export const pushErrors: ReadonlyMap<string, string> = new Map([
  ['push_heartbeat_timeout', '推送心跳响应超时'],
  ['push_heartbeat_failed', '推送心跳检测失败'],
  ['push_timeout', '推送连接超时'],
  ['push_dns_failed', '推送域名解析失败'],
  ['push_tls_failed', '推送安全连接校验失败'],
  ['push_proxy_failed', '推送代理连接失败'],
  ['push_connection_failed', '无法建立推送连接'],
  ['push_handshake_failed', '推送握手未完成'],
  ['push_network_unavailable', '推送网络连接中断'],
  ['push_disconnected', '推送连接已断开'],
  ['invalid_push_origin', '推送地址配置异常'],
  ['invalid_push_expiry', '推送凭据有效期异常'],
]);

/** The Chinese source text of a failure of the push connection. */
export function pushErrorText(code = ''): string {
  const http = /^push_http_(\d{3})$/.exec(code)?.[1];
  if (http === '429') return '推送连接受限，请稍后重试';
  if (http && ['400', '401', '403'].includes(http)) return `推送握手被拒绝（HTTP ${http}）`;
  if (http) return `推送握手返回 HTTP ${http}`;
  const closed = /^push_closed_(\d{4})$/.exec(code)?.[1];
  if (closed) return `推送连接已关闭（${closed}）`;
  return pushErrors.get(code) ?? '实时推送暂不可用';
}

const retryablePush = new Set([
  'push_timeout',
  'push_heartbeat_timeout',
  'push_heartbeat_failed',
  'push_dns_failed',
  'push_tls_failed',
  'push_proxy_failed',
  'push_connection_failed',
  'push_network_unavailable',
  'push_handshake_failed',
  'push_disconnected',
]);

/** A failure of the push connection that passes by itself. */
export const retryablePushError = (code = '') =>
  retryableServiceError(code) ||
  retryablePush.has(code) ||
  /^push_closed_(1000|1001|1006|1011|1012|1013|1014)$/.test(code) ||
  /^push_http_(408|425|429|5\d\d)$/.test(code);

/** Milliseconds between a failed start and the next: doubling to a minute, and spread so that devices don't return at once. */
export const receptionRetryDelay = (attempt: number, random: () => number = Math.random) =>
  Math.min(60_000, 1000 * 2 ** Math.min(6, Math.max(0, attempt - 1))) + Math.floor(random() * 1000);
