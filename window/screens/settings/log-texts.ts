/*
 * Turns a log record into the line that is shown, translating only wording the application is
 * known to have produced. Failed service calls are put together anew from their stage and error
 * code. Other messages are tried as a fixed English word, then as an error code, then as a known
 * text, and otherwise stay as they are.
 */
import type { LogRecord } from '../../../app/lib/contracts/desktop/diagnostics.js';
import { isCode } from '../../../app/lib/contracts/failure.js';
import { receiverDiagnosticMessage, serviceError } from '../../../app/lib/domain/reception/receiver-health.js';
import { errorText } from '../../foundation/errors.js';
import { fillPlaceholders, knownTexts } from '../../foundation/translation.js';

const stages = new Map([
  ['receive', '领取事件：{p0}'],
  ['start', '确认开始执行：{p0}'],
  ['renew', '续租：{p0}'],
  ['receipt', '上报投递结果：{p0}'],
  ['origin', '核验来源：{p0}'],
]);

const reasons = new Map([
  ['service_timeout', '请求超时。'],
  ['service_dns_failed', '域名解析失败。'],
  ['service_tls_failed', '安全连接校验失败。'],
  ['service_proxy_failed', '代理连接失败。'],
  ['service_connection_failed', '连接建立失败。'],
  ['service_network_unavailable', '网络连接中断。'],
  ['network_unavailable', '网络请求失败。'],
  ['service_response_invalid', '服务响应异常。'],
]);

/** What stands in the log in English, whatever the language. */
const words = new Map([
  ['started', '已启动'],
  ['healthy', '运行正常'],
  ['executing', '执行中'],
  ['waiting', '原对话投递正在等待'],
  ['fail', '原对话投递失败'],
  ['uncertain', '原对话投递结果需要核查'],
  ['fetch failed', '网络请求失败'],
  ['Codex connection failed', 'Codex 连接失败'],
]);

/** Translates what Tavirn wrote itself; all else in the log is shown as it was written. */
export function logEntryMessage(row: LogRecord, translate: (text: string) => string = (text) => text): string {
  const { message = '' } = row;
  const ownWords = message === receiverDiagnosticMessage(row);
  // The message counts as the application's own only if it equals what would be generated from
  // this very row; a foreign text that happens to carry an error code isn't rewritten.
  if (ownWords && row.error && serviceError(row)) {
    // `server_http_503` gives `503`; other codes leave this undefined and are looked up in
    // `reasons`.
    const http = /^server_http_(\d{3})$/.exec(row.error)?.[1];
    const reason = http
      ? fillPlaceholders(translate('返回 HTTP {p0}。'), [http])
      : translate(reasons.get(row.error) ?? '请求失败。');
    // A row without a known stage is described as a connection to the service.
    return fillPlaceholders(translate(stages.get(row.stage ?? '') ?? '连接 Tavirn 服务：{p0}'), [reason]);
  }
  const word = words.get(message);
  if (word) return translate(word);
  if (isCode(message)) return translate(errorText(message));
  // A push message may contain a filled-in number, such as HTTP 502, so it goes to `translate`
  // even if that exact wording isn't a known text.
  return knownTexts.value.has(message) || (ownWords && row.module === 'push') ? translate(message) : message;
}
