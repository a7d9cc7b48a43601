import type { ConnectionsState } from '../../../app/lib/contracts/sources/connections-state.js';
import { counted, localize } from '../../foundation/translation.js';

/** How far back the service keeps the history, in the display language. */
export function retentionText(limits: ConnectionsState['storage']): string {
  if (!limits) return localize('服务未提供');
  const hours = Math.round(limits.historySeconds / 3600);
  const time = counted(hours, '1 小时', '{p0} 小时');
  const { historyItems: items } = limits;
  if (!items) return time;
  return `${time} / ${counted(items, '1 条记录', '{p0} 条记录')}`;
}
