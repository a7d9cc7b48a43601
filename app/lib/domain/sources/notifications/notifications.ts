import type { SystemNotificationRecord } from '../../../contracts/reception/signals.js';
import { sha256 } from '../../facts.js';

const longestId = 256;
/** Seconds by which clocks may differ. */
const tolerance = 60;

interface Notification {
  /** Where it stands, without its own id. */
  place: readonly string[];
  app: unknown;
  nativeId: unknown;
  /** Unix seconds. */
  time: number;
}

/** Its record, which tells nothing of its content. Undefined for what isn't worth one. */
export function notificationRecord(
  { place, app, nativeId, time }: Notification,
  now: number,
): SystemNotificationRecord | undefined {
  const named = typeof app === 'string' && /^[\w.-]{1,255}$/.test(app);
  const known = typeof nativeId === 'string' && nativeId !== '' && nativeId.length <= longestId;
  if (!named || !known || !(time >= 1 && time <= now / 1000 + tolerance)) return undefined;
  return { id: sha256([...place, app, nativeId].join('\0')), app, time };
}
