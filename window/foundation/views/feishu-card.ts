import type { Capabilities } from '../../../app/lib/contracts/account.js';
import type { ConnectionsState, DocumentSource } from '../../../app/lib/contracts/sources/connections-state.js';
import { errorText } from '../errors.js';
import { fillPlaceholders } from '../translation.js';
import type { ConnectionCard, Localize } from './connection-card.js';

/** Feishu and Lark are two brands of one platform. */
export function feishuFamilyCard(
  id: 'feishu' | 'lark',
  state: ConnectionsState,
  capabilities: Partial<Capabilities>,
  errors: Readonly<Record<string, string>>,
  localize: Localize,
): ConnectionCard {
  const source: DocumentSource = state[`${id}_source`] ?? {};
  const connected = Boolean(source.app_id);
  const textOf = (code: string) => errorText(id === 'lark' ? code.replaceAll('feishu', 'lark') : code);

  function findIssue(): string {
    if (errors[id]) return textOf(errors[id]);
    if (!connected) return '';
    if (capabilities.connections?.[id]?.available === false) {
      const name = localize(id === 'lark' ? 'Lark' : '飞书');
      return fillPlaceholders(localize('{p0}接收服务暂不可用，请稍后重试。'), [name]);
    }
    if (source.connection === 'failed') return textOf(`${id}_websocket_failed`);
    const needsAttention = source.permissions_ready === false && source.status === 'needs_attention';
    if (!source.last_error && !needsAttention) return '';
    return source.error_message || textOf(source.last_error || `${id}_source_not_ready`);
  }

  const issue = findIssue();
  const ready = connected && source.status === 'ready' && !issue;
  const shared = {
    id,
    connected,
    ready,
    attention: Boolean(issue),
    issue,
    identity: source.display_name ?? '',
    scope: '',
    permissions: source.permissions ?? [],
    checked_at: source.checked_at,
  };
  if (issue) {
    return connected
      ? { ...shared, status: '需要处理', tone: 'warning', cta: '修复连接' }
      : { ...shared, status: '接入失败', tone: 'danger', cta: '修复连接' };
  }
  if (ready) return { ...shared, status: '已接入', tone: 'success', cta: '管理连接' };
  return connected
    ? { ...shared, status: '待完成', tone: 'warning', cta: '继续接入' }
    : { ...shared, status: '待接入', tone: 'neutral', cta: '立即接入' };
}
