import type { ShownResult } from '../../../app/lib/contracts/artifacts/event-views.js';
import type { RuntimeRow } from '../../../app/lib/contracts/desktop-status.js';
import { deliveryStatusLabels } from '../catalogues.js';
import { errorText } from '../errors.js';
import type { Tone } from './receiving.js';
import { isReminder } from './reminder-labels.js';

interface Summary {
  ready: boolean;
  label: string;
  tone: Tone;
  detail: string;
}

const waitsForUser = 'runtime_waiting_user';

type SummarizedConnection = Pick<RuntimeRow, 'enabled' | 'ready' | 'error'> & Partial<Pick<RuntimeRow, 'execution'>>;

/** The connections of one agent runtime in one line. */
export function runtimeConnectionSummary(
  connections: readonly SummarizedConnection[],
  channel?: { error?: string } | null,
): Summary {
  const enabled = connections.filter((connection) => connection.enabled);
  const ready = enabled.some((connection) => connection.ready);
  const summary = (label: string, tone: Tone, detail = ''): Summary => ({ ready, label, tone, detail });

  if (!enabled.length) return summary(connections.length ? '已暂停' : '待接入', 'neutral');
  const failed = enabled.find((connection) => connection.error);
  const code = failed?.error || channel?.error || '';
  if (code === waitsForUser) return summary('等待确认', 'warning', errorText(code));
  if (code === 'runtime_busy') return summary('忙碌中', 'warning', errorText(code));
  if (code) return summary(failed ? '需要修复' : '需要处理', 'danger', errorText(code));
  if (enabled.some(({ execution }) => execution?.phase === 'waiting_user' && !execution.finished)) {
    return summary('等待确认', 'warning', '请在原对话处理权限请求。');
  }
  if (enabled.every((connection) => connection.ready)) return summary('已接入', 'success');
  return summary(ready ? '部分实例待连接' : '待连接对话', 'warning');
}

const reminderLabels = new Map([
  ['pending', '等待通知'],
  ['running', '正在通知'],
  ['failed', '通知失败'],
  ['uncertain', '通知待核查'],
]);

/** Where one delivery of feedback stands. */
export function targetStatusLabel(target: ShownResult): string {
  const { target_type: type, status = '', wait_reason: waitReason, last_error: lastError } = target;
  const reminder = isReminder(target) && reminderLabels.get(status);
  if (reminder) return reminder;
  if (!isReminder(target)) {
    if (waitReason === waitsForUser && (status === 'pending' || status === 'running')) return '等待原对话授权';
    if (status === 'uncertain' && lastError === 'claude_background_permission_required') return '后台权限需核查';
    if (status === 'uncertain' && lastError === waitsForUser) return '请核对原对话授权';
    if (type === 'openclaw' && status === 'pending' && target.received_at) return '等待送回原对话';
  }
  return deliveryStatusLabels.get(status) ?? status;
}

interface HealthFields {
  ready: boolean;
  attention?: boolean;
  status: string;
  issue?: string;
  healthDetail?: string;
}

export const withHealthLabels = <Card extends HealthFields>(cards: readonly Card[]) =>
  cards.map((card) => ({
    ...card,
    healthLabel: card.ready && !card.attention ? '接入正常' : card.status,
    healthDetail: card.healthDetail || (card.ready ? '' : (card.issue ?? '')),
  }));
