import type { ShownEvent, ShownResult } from '../../../app/lib/contracts/artifacts/event-views.js';
import { dateFormat } from '../../foundation/formats.js';
import { localize } from '../../foundation/translation.js';
import { isReminder } from '../../foundation/views/reminder-labels.js';

const detailTime = dateFormat({
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

/** Numbers are Unix seconds. */
export function formatDetailTime(value: unknown): string {
  const date = new Date(typeof value === 'number' ? value * 1000 : ((value || NaN) as string));
  if (Number.isNaN(date.getTime())) return localize('尚未记录');
  return detailTime(date);
}

/** One card for each place that the event went to, reminders first. */
export function eventResultCards(event: ShownEvent): ShownResult[] {
  const targets = event.targets ?? [];
  const deliveries = targets.filter((target) => !isReminder(target));
  const status = event.handling === 'record' ? 'skipped' : event.binding_status;
  if (!deliveries.length && status) {
    deliveries.push({ id: 'conversation-outcome', target_type: 'openclaw', status });
  }
  return [...targets.filter(isReminder), ...deliveries];
}

const scopes = new Map([
  ['authorization', 'GitHub 授权范围'],
  ['organization', '整个组织'],
  ['repository', '指定仓库'],
]);
const sentTexts = new Map([
  ['device.notification', '通知发出于'],
  ['release', '发布于'],
]);

/** What else is known of the source, one line each. */
export function sourceNotes(event: ShownEvent): string[] {
  const { saved_signal: saved, matched_scopes: matched = [], instance, occurred_at, share_device: device } = event;
  const names = matched.map((scope) => localize(scopes.get(scope) ?? scope));
  const notes = [
    saved && names.length && `${localize('收件范围')} · ${names.join(' / ')}`,
    saved && instance,
    occurred_at && `${localize(sentTexts.get(event.event_kind ?? '') ?? '创建于')} ${formatDetailTime(occurred_at)}`,
    device && `${localize('来源设备')} · ${device === 'iphone' ? 'iPhone' : 'Mac'}`,
  ];
  return notes.filter((note): note is string => Boolean(note));
}

/** The whole record, for whoever looks for the cause of trouble. */
export function technicalDetails(detail: ShownEvent): string {
  const source = detail.source_event_id || null;
  const kind = detail.identity_kind || (source ? 'source_event' : 'unknown');
  return JSON.stringify({ ...detail, source_event_id: source, identity_kind: kind }, null, 2);
}
