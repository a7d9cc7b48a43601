import { fillPlaceholders } from '../../../locales/translation.js';
import type { ReminderPolicy } from '../../contracts/reception/reminders.js';
import { statusUpdate, eventPlatformName } from '../events/event-presentation.js';

/** What a reminder says about its event. The window shows an example of it, so nothing here may need Node. */
export interface RemindedEvent {
  title: string;
  /** Absent, like `kind` and `place`, in what older versions noted. */
  provider?: string;
  kind?: ReminderKind;
  /** What people call the thing that it is about. */
  place?: string;
  actor: string;
  /** Milliseconds. */
  time: number;
  text: string;
  /** The text is the system's own. */
  generated?: boolean;
  url: string;
}

export type ReminderKind = 'comment' | 'review' | 'change';

export interface ReminderMessage {
  /** The platform and the kind of event. */
  source: string;
  title: string;
  /** Where, who and when. */
  facts: string[];
  summary: string;
  link: string;
}

interface Style {
  template: ReminderPolicy['template'];
  locale: string;
  localize(text: string): string;
}

export function reminderKind(event: { event_kind?: string; title: string }): ReminderKind {
  const { event_kind: kind = '', title } = event;
  if (kind === 'pull_request_review') return 'review';
  const isComment = kind === 'collaboration_push' ? title !== statusUpdate : kind.includes('comment');
  return isComment ? 'comment' : 'change';
}

const sources: Record<ReminderKind, string> = {
  comment: '{p0} · 评论',
  review: '{p0} · 评审',
  change: '{p0} · 更新',
};

/** Names and words of people stay as they are. */
export function reminderMessage(event: RemindedEvent, { template, locale, localize }: Style): ReminderMessage {
  const { provider, kind = 'change', title, place, actor, time, text, generated, url } = event;
  const filled = (source: string, value: string) => fillPlaceholders(localize(source), [value]);
  const when = new Date(time).toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' });
  const facts = [place, actor && filled('操作者 {p0}', actor), when].filter(
    (fact) => fact !== undefined && fact !== '',
  );
  const isDetailed = template !== 'compact';
  return {
    source: provider ? filled(sources[kind], localize(eventPlatformName(provider))) : '',
    title: localize(title),
    facts: isDetailed ? (facts as string[]) : [],
    summary: isDetailed ? (generated ? localize(text) : text) : '',
    link: url,
  };
}
