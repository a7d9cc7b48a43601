/*
 * Turns the stored policy and the notices into what the window shows. Results of deliveries are
 * first flattened into one list and reduced to those that have ended. From that list come the
 * latest result of a target, whether it is blocked, and the recent messages.
 */
import { fillPlaceholders } from '../../../../locales/translation.js';
import type {
  ReminderPolicy,
  ReminderProfile,
  ReminderProvider,
  ReminderResult,
  ReminderStatus,
} from '../../../contracts/reception/reminders.js';
import { isAvailable, providerName } from '../../../domain/reception/reminder-rules.js';
import { notificationResults, type Notice } from '../../../host/reception/notices.js';

interface Facts {
  policy: ReminderPolicy;
  profile: ReminderProfile;
  notices: readonly Notice[];
  senderActive: boolean;
  applicationName(profile: ReminderProfile, provider: ReminderProvider): Promise<string | undefined>;
}

const settled = new Set(['sent', 'failed', 'uncertain']);

/** The policy as the window sees it: without addresses and credentials, with what became of the latest messages. */
export async function reminderStatus(facts: Facts): Promise<ReminderStatus> {
  const { policy, profile, notices, senderActive, applicationName } = facts;
  // The results of a notice stand in the order of its deliveries, so the index leads from a result
  // to the key of the place it went to.
  const messages = notices
    .flatMap((notice) =>
      notificationResults(notice, senderActive).map((result, index) => ({
        result,
        notice,
        destination: notice.deliveries[index]!.target.key,
      })),
    )
    .filter(({ result }) => settled.has(result.status));
  const { enabled, scope, template = 'detail', targets } = policy;
  const applications: ReminderStatus['applications'] = [];
  for (const provider of ['feishu', 'lark'] as const) {
    const app = profile[provider];
    // An app without a secret cannot send and is left out.
    if (!app?.secret) continue;
    const given = await applicationName(profile, provider);
    const name = given || fillPlaceholders('已绑定的{p0}应用', [providerName(provider)]);
    applications.push({ id: app.appId, provider, name, generated_name: !given });
  }

  // `lastResult` goes by the target's id, but `blocked` by the destination key, so an uncertain
  // message still blocks a target that got a new id for the same place. `recent` holds the newest
  // twelve messages across all destinations.
  return {
    enabled,
    scope,
    template,
    targets: targets.map(({ address: _address, credentialRef: _credential, key, ...target }) => ({
      ...target,
      lastResult: latest(
        messages.map(({ result }) => result).filter((row) => row.notification_destination === target.id),
      ),
      blocked: messages.some(({ result, destination }) => result.status === 'uncertain' && destination === key),
      unavailable: !isAvailable(profile, target),
    })),
    applications,
    recent: messages
      .toSorted((a, b) => timeOf(b.result) - timeOf(a.result))
      .slice(0, 12)
      .map(({ result, notice }) => ({ ...result, event_id: notice.taskId ?? '', title: notice.title ?? '' })),
  };
}

/**
 * A result without a time counts as the oldest.
 */
const timeOf = ({ updated_at }: ReminderResult) => updated_at ?? 0;

/** Of equal times, the later in the list. */
const latest = (results: ReminderResult[]): ReminderResult | undefined =>
  results.toSorted((a, b) => timeOf(a) - timeOf(b)).at(-1);
