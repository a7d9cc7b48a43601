import type { ShownResult } from '../../../app/lib/contracts/artifacts/event-views.js';
import type { ReminderStatus, ReminderTarget } from '../../../app/lib/contracts/reception/reminders.js';

type Localize = (text: string) => string;
const asItIs: Localize = (text) => text;

/** Reminders go to people; all else that is delivered goes to an agent's conversation. */
export const isReminder = ({ target_type: type }: ShownResult) => type === 'feishu' || type === 'lark';

/** Who a reminder goes to. Names that the user gave stay as they are. */
export function reminderTargetLabel(
  { kind, receiver, location = '' }: Partial<ReminderTarget>,
  localize = asItIs,
): string {
  const [, provider, tail] = (receiver === 'open_id' && /^(飞书|Lark)人员 · 尾号 (.+)$/.exec(location)) || [];
  if (provider) {
    const [name, end] = [localize(provider), tail!];
    return localize('{p0}人员 · 尾号 {p1}').replace(/\{p([01])\}/g, (_, index) => (index === '0' ? name : end));
  }
  return kind === 'webhook' || receiver === 'email' || receiver === 'open_id' ? localize(location) : location;
}

/** The app that sends reminders. */
export const notificationApplicationName = (
  { name = '', generated_name: generated }: Partial<ReminderStatus['applications'][number]>,
  localize = asItIs,
): string => (generated ? localize(name) : name);

/** Where a reminder of the event history went. */
export function reminderDestinationName(delivery: ShownResult, localize = asItIs): string {
  const { generated_destination_name: generated, destination_name: location = '' } = delivery;
  return generated ? reminderTargetLabel({ receiver: 'open_id', location }, localize) : location;
}
