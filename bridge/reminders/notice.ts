import { systemCode } from '../../app/lib/contracts/failure.js';
import type { ReminderTarget } from '../../app/lib/contracts/reception/reminders.js';
import { eventDisplayTitle, eventSourceLabel } from '../../app/lib/domain/events/event-labels.js';
import { normalizeDomainEvent, type ReceivedTask } from '../../app/lib/domain/events/event-normalization.js';
import { eventPresentation } from '../../app/lib/domain/events/event-presentation.js';
import { pick } from '../../app/lib/domain/facts.js';
import { reminderKind, type RemindedEvent } from '../../app/lib/domain/reception/reminder-message.js';
import { checkedPolicy, emptyPolicy } from '../../app/lib/domain/reception/reminder-rules.js';
import { atomicJSON } from '../../app/lib/host/files.js';
import { noticeKey, readPrivateJSON, type Notice } from '../../app/lib/host/reception/notices.js';
import { markDue } from './due.js';

/** With what a message says about the event, since its sender has nothing else to read. */
export interface ReminderNotice extends Notice {
  event: Omit<RemindedEvent, 'title'>;
}

export function readPolicy(folder: string) {
  const policy = readPrivateJSON(`${folder}/policy.json`);
  return policy === undefined ? emptyPolicy() : checkedPolicy(policy);
}

const shown = ['id', 'provider', 'name', 'location', 'kind', 'receiver', 'key'] as const;

/** Notes an event for reminders, once, whatever tasks it has. From then on only its sender changes the notice. */
export async function createNotice(
  folder: string,
  task: ReceivedTask,
  handling: string,
  remind: boolean,
  now: number,
): Promise<void> {
  const event = normalizeDomainEvent(task, now);
  const key = noticeKey(event.provider, event.source_event_id, task.id);
  const { enabled, scope, targets } = readPolicy(folder);
  const wanted = remind && enabled && (scope === 'all' || handling === 'record');
  const updated = Math.floor(now / 1000);
  const deliveries = targets
    .filter((target) => wanted && target.enabled)
    .map((target) => {
      return { target: pick(target, shown) as ReminderTarget, status: 'pending', error: '', updated };
    });
  const { provider, text, actor, source_url: url } = event;
  // Without a name of its own the place would only repeat the platform.
  const place = eventSourceLabel(event, () => '');
  const notice: ReminderNotice = {
    version: 1,
    key,
    taskId: task.id,
    title: eventDisplayTitle(event),
    handling,
    deliveries,
    event: {
      provider,
      kind: reminderKind(event),
      place,
      text,
      actor,
      url,
      generated: eventPresentation(task.payload).generated_text,
      time: event.created_at ?? now,
    },
  };
  try {
    await atomicJSON(`${folder}/${key}.json`, notice, { createOnly: true });
  } catch (error) {
    if (systemCode(error) !== 'EEXIST') throw error;
  }
  // A sender that finds a mark without its notice takes it away. Marked twice, nothing is sent twice.
  if (deliveries.length) await markDue(folder, key);
}
