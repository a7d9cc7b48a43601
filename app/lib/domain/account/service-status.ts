/*
 * Decides which service reports replace the current status and words that status for display. The
 * caller holds the status and passes it in; acceptReport returns a replacement or undefined, and
 * the text functions read whatever was kept. Versions order the reports: from unknownStatus, at
 * version 0, a valid report with a negative version is still refused.
 */
import type { ServiceStatus } from '../../contracts/desktop-status.js';

export const unknownStatus: ServiceStatus = { phase: 'normal', version: 0, message: '', startsAt: null, endsAt: null };

const phases: readonly unknown[] = ['normal', 'announced', 'maintenance'];
/**
 * Null means no time is set, but undefined fails, so a report must carry both times.
 */
const isTime = (value: unknown) => value === null || (typeof value === 'string' && !Number.isNaN(Date.parse(value)));

/** The status after a report, or nothing when the report is invalid, out of date or no news. */
export function acceptReport(current: ServiceStatus, report: unknown): ServiceStatus | undefined {
  if (!report || typeof report !== 'object') return undefined;
  const { phase, version, message, messages, startsAt, endsAt } = report as ServiceStatus;
  const valid =
    phases.includes(phase) &&
    Number.isSafeInteger(version) &&
    typeof message === 'string' &&
    message.length <= 1000 &&
    isTime(startsAt) &&
    isTime(endsAt);
  // An equal version goes on, since its content may still differ.
  if (!valid || version < current.version) return undefined;
  // A maintenance learned from a refusal outlasts a status that was read just before it.
  if (current.phase === 'maintenance' && phase !== 'maintenance' && version === current.version) return undefined;
  // Building the object member by member drops unknown members and fixes their order, which the
  // JSON comparison below depends on. The messages key is added only if reported, because its mere
  // presence changes which text is announced.
  const next: ServiceStatus = {
    phase,
    version,
    message,
    ...('messages' in report ? { messages: messages ?? null } : {}),
    startsAt,
    endsAt,
  };
  return JSON.stringify(next) === JSON.stringify(current) ? undefined : next;
}

export function serviceAnnouncementMessage(status: ServiceStatus): string {
  // Once the messages key exists, message is no longer consulted, even if messages is null.
  const text: unknown = 'messages' in status ? status.messages?.en : status.message;
  if (typeof text === 'string' && text.trim() && !/\p{Script=Han}/u.test(text)) return text.trim();
  return status.phase === 'announced'
    ? 'We’re planning a service update.'
    : 'Tavirn is undergoing maintenance. We’ll restore service as soon as possible.';
}

const startOf = (time: string) =>
  new Date(time).toLocaleString('en', {
    month: 'long',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    timeZoneName: 'shortOffset',
  });

/** How long the maintenance takes and, ahead of it, when it begins. */
export function serviceNoticeText({ phase, startsAt, endsAt }: ServiceStatus): string {
  // A null time parses to NaN, which fails the integer check below. Part minutes round up: 30
  // seconds give 1, while an end at or before the start is never above 0 and reads as unconfirmed.
  const minutes = Math.ceil((Date.parse(endsAt ?? '') - Date.parse(startsAt ?? '')) / 60_000);
  const known = Number.isSafeInteger(minutes) && minutes > 0;
  const span = known ? `${minutes.toLocaleString('en')} minute${minutes === 1 ? '' : 's'}` : 'To be confirmed';
  const duration = `Estimated duration: ${span}`;
  if (phase !== 'announced') return duration;
  const start = startsAt === null ? 'soon' : startOf(startsAt);
  return `Tavirn maintenance is scheduled for ${start}. ${duration}.`;
}
