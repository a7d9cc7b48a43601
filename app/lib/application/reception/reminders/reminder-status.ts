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
  applicationName(profile: ReminderProfile, provider: ReminderProvider): string | undefined;
}

const settled = new Set(['sent', 'failed', 'uncertain']);

/** The policy as the window sees it: without addresses and credentials, with what became of the latest messages. */
export function reminderStatus({ policy, profile, notices, senderActive, applicationName }: Facts): ReminderStatus {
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
    applications: (['feishu', 'lark'] as const).flatMap((provider) => {
      const app = profile[provider];
      if (!app?.secret) return [];
      const name = applicationName(profile, provider);
      return [
        { id: app.appId, provider, name: name || `已绑定的${providerName(provider)}应用`, generated_name: !name },
      ];
    }),
    recent: messages
      .toSorted((a, b) => timeOf(b.result) - timeOf(a.result))
      .slice(0, 12)
      .map(({ result, notice }) => ({ ...result, event_id: notice.taskId ?? '', title: notice.title ?? '' })),
  };
}

const timeOf = ({ updated_at }: ReminderResult) => updated_at ?? 0;

/** Of equal times, the later in the list. */
const latest = (results: ReminderResult[]): ReminderResult | undefined =>
  results.toSorted((a, b) => timeOf(a) - timeOf(b)).at(-1);
