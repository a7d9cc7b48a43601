import type { ShownResult } from '../../../app/lib/contracts/artifacts/event-views.js';
import type { ReminderStatus, ReminderTarget } from '../../../app/lib/contracts/reception/reminders.js';
import { fillPlaceholders } from '../translation.js';

type Localize = (text: string) => string;
const asItIs: Localize = (text) => text;

/** Reminders go to people; all else that is delivered goes to an agent's conversation. */
export const isReminder = ({ target_type: type }: ShownResult) => type === 'feishu' || type === 'lark';

/** What the system calls those of whom it has no name. */
const madeUp = /^(邮箱 .*\*{3}|手机尾号 |机器人所在群$|飞书提醒接收人$|已有飞书接收人$)/;

/** Who a reminder goes to. Names that people gave stay as they are. */
export function reminderTargetLabel({ location = '' }: Partial<ReminderTarget>, localize = asItIs): string {
  const [, provider, tail] = /^(飞书|Lark)(?:人员 · 尾号 (.+)|群)$/.exec(location) ?? [];
  if (provider) {
    return fillPlaceholders(localize(tail ? '{p0}人员 · 尾号 {p1}' : '{p0}群'), [localize(provider), tail]);
  }
  return madeUp.test(location) ? localize(location) : location;
}

/** The app that sends reminders. */
export const notificationApplicationName = (
  { name = '', generated_name: generated }: Partial<ReminderStatus['applications'][number]>,
  localize = asItIs,
): string => (generated ? localize(name) : name);

/** Where a reminder of the event history went. Stored events don't say who gave the name. */
export const reminderDestinationName = (
  { generated_destination_name: generated, destination_name: location = '' }: ShownResult,
  localize = asItIs,
): string => (generated === false ? location : reminderTargetLabel({ location }, localize));
