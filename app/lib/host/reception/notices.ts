import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs';
import { Failure, systemCode } from '../../contracts/failure.js';
import type { ReminderResult } from '../../contracts/reception/reminders.js';
import { sha256, str } from '../../domain/facts.js';

/** What became of the reminders about one event. */
export interface Notice {
  version: 1;
  key: string;
  /** The task that the Bridge had of the event. */
  taskId?: string;
  title?: string;
  handling?: string;
  deliveries: NoticeDelivery[];
}

interface NoticeDelivery {
  target: {
    id: string;
    provider?: string;
    name?: string;
    location?: string;
    kind?: string;
    receiver?: string;
    key?: string;
  };
  status: string;
  error?: string;
  /** Unix seconds. */
  updated?: number;
}

/** Names the notice of an event: by its id on the platform, or by its task where it has none. */
export function noticeKey(provider: string, sourceEventId: string, taskId: string): string {
  const parts = sourceEventId ? [provider, sourceEventId] : ['task', taskId];
  return sha256(parts.join('\0'));
}

export function readNotificationEvent(
  folder: string,
  provider: string,
  sourceEventId: string,
  taskId: string,
): Notice | null {
  return readNotice(folder, noticeKey(provider, sourceEventId, taskId));
}

export function readNotice(folder: string, key: string): Notice | null {
  const notice = readPrivateJSON(`${folder}/${key}.json`) as Partial<Notice> | null;
  if (notice === undefined) return null;
  if (notice?.version !== 1 || notice.key !== key || !Array.isArray(notice.deliveries)) {
    throw new Failure('invalid_notification_journal');
  }
  return notice as Notice;
}

/** Undefined when there is no such file. Others must not be able to read what a reminder says. */
export function readPrivateJSON(file: string): unknown {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const info = fstatSync(descriptor);
    if (!info.isFile() || info.mode & 0o077) throw new Failure('invalid_notification_storage');
    return JSON.parse(readFileSync(descriptor, 'utf8'));
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return undefined;
    throw new Failure('invalid_notification_storage', { cause: error });
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

/** A delivery that runs although nobody sends was interrupted: nobody knows whether it arrived. */
export function notificationResults({ key, deliveries }: Notice, senderActive: boolean): ReminderResult[] {
  return deliveries.map(({ target, status, error, updated }) => ({
    id: `notice-${key}-${target.id}`,
    notification_event: key,
    notification_destination: target.id,
    target_type: providerOf(target),
    destination_name: str(target.name),
    generated_destination_name: hasGeneratedName(target),
    status: status === 'running' && !senderActive ? 'uncertain' : status,
    last_error: str(error),
    updated_at: updated,
  }));
}

function providerOf({ provider = 'feishu' }: NoticeDelivery['target']): 'feishu' | 'lark' {
  if (provider !== 'feishu' && provider !== 'lark') throw new Failure('invalid_notification_provider');
  return provider;
}

function hasGeneratedName({ name, location, kind, receiver }: NoticeDelivery['target']): boolean {
  const addressed = kind === 'webhook' || receiver === 'email' || receiver === 'open_id';
  return (name === location && addressed) || (name === '飞书提醒接收人' && location === '已有飞书接收人');
}
