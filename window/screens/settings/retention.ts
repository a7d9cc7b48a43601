import { fillTranslated, localize } from '../../foundation/translation.js';

interface HistoryLimits {
  historySeconds: number;
  historyItems: number;
}

/** How far back the service keeps the history, in the display language. */
export function retentionText(limits: HistoryLimits | null | undefined): string {
  if (!limits) return localize('服务未提供');
  const hours = Math.round(limits.historySeconds / 3600);
  const time = hours === 1 ? localize('1 小时') : fillTranslated('{p0} 小时', [hours]);
  const { historyItems: items } = limits;
  if (!items) return time;
  return `${time} / ${items === 1 ? localize('1 条记录') : fillTranslated('{p0} 条记录', [items])}`;
}
