import { Failure } from '../../app/lib/contracts/failure.js';
import type {
  ReminderCredential,
  ReminderPolicy,
  ReminderTarget,
} from '../../app/lib/contracts/reception/reminders.js';
import { beginning } from '../../app/lib/domain/facts.js';
import { reminderMessage } from '../../app/lib/domain/reception/reminder-message.js';
import { providerOf } from '../../app/lib/domain/reception/reminder-rules.js';
import english from '../../app/locales/en.json' with { type: 'json' };
import { translate } from '../../app/locales/translation.js';
import type { ReminderNotice } from './notice.js';
import { createPlatform, type Post } from './platform.js';

const longestSummary = 500;

/** Sends in the name of one target's app or bot. */
export async function send(
  target: ReminderTarget,
  credential: ReminderCredential | undefined,
  post: Post,
  reference: string,
  origin?: string,
): Promise<void> {
  const platform = createPlatform({ provider: providerOf(target), origin });
  if (!credential) throw new Failure('notification_credentials_missing');
  if ('webhook' in credential) return platform.sendToGroup(credential, post);
  const token = await platform.login(target.appId ?? '', credential.secret);
  const { receiver, address } = target;
  if (!receiver || !address) throw new Failure('notification_recipient_missing');
  await platform.send(token, { receiver, address }, post, reference);
}

export function reminder({ title = '', event }: ReminderNotice, target: ReminderTarget, policy: ReminderPolicy): Post {
  const locale = localeOf(target, policy);
  const { text } = event;
  const summary = text.length > longestSummary ? `${beginning(text, longestSummary)}…` : text;
  const message = reminderMessage(
    { ...event, title, text: summary },
    { template: policy.template, locale, localize: (source) => translate(source, english, locale) },
  );
  // The platform makes the first line a heading.
  const [heading = '', ...lines] = [message.source, message.title, ...message.facts, message.summary].filter(Boolean);
  return { title: (target.prefix ?? '') + heading, lines, link: message.link };
}

export function testMessage(target: Pick<ReminderTarget, 'locale' | 'prefix'>): Post {
  const chinese = target.locale === 'zh-CN';
  const text = chinese ? 'Tavirn 的提醒会发到这里。' : 'Reminders from Tavirn will arrive here.';
  return { title: `${target.prefix ?? ''}Tavirn`, lines: [text], link: '' };
}

const localeOf = ({ locale = 'account' }: ReminderTarget, { accountLocale = 'en' }: ReminderPolicy) =>
  locale === 'account' ? accountLocale : locale;
