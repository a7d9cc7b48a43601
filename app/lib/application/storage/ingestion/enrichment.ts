import { normalizeTarget, type DeliveryTarget, type EventBody } from '../../../data-contracts/index.js';
import { canonicalText, seconds, str } from '../../../domain/facts.js';
import { notificationResults, type Notice } from '../../../host/reception/notices.js';

interface EventSurroundings {
  /** Reads the event's notice; null when it has none. */
  notice: () => Notice | null;
  senderActive: boolean;
  /** Why each batch of the Bridge's queue waits. */
  waitReasons: ReadonlyMap<string, string>;
}

/** The event with what became of its reminders and why its deliveries wait, or null when that is stored already. */
export function enrichEvent(
  stored: EventBody,
  { notice, senderActive, waitReasons }: EventSurroundings,
): EventBody | null {
  const event = { ...stored };
  try {
    const found = notice();
    if (found) {
      const results = notificationResults(found, senderActive).map(reminderTarget);
      event.handling = str(found.handling);
      event.targets = [...event.targets.filter((target) => !target.notification_event), ...results];
    }
  } catch {
    event.notification_error = 'invalid_notification_journal';
  }
  event.targets = event.targets.map((target) => {
    if (target.status !== 'pending' || !target.batch_id) return target;
    const { wait_reason: _before, ...rest } = target;
    const wait_reason = waitReasons.get(target.batch_id);
    return wait_reason ? { ...rest, wait_reason } : rest;
  });
  return derivedFacts(event) === derivedFacts(stored) ? null : event;
}

const derivedFacts = ({ handling, notification_error, targets }: EventBody) =>
  canonicalText([handling, notification_error, targets]);

function reminderTarget(result: ReturnType<typeof notificationResults>[number]): DeliveryTarget {
  const { generated_destination_name: _generated, updated_at, ...target } = result;
  return normalizeTarget({ ...target, updated_at: seconds(updated_at) });
}
