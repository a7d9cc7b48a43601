import type { Receiver } from '../../lib/application/reception/receiver/receiver.js';
import {
  createNotificationSettings,
  type ReminderContext,
} from '../../lib/application/reception/reminders/notification-settings.js';
import { createNotifications, type ReminderSender } from '../../lib/application/reception/reminders/reminders.js';
import type { FeishuReferenceReceiver } from '../../lib/application/sources/feishu/reference-receiver.js';
import type { ServiceCall } from '../../lib/contracts/account.js';
import { codeOf, Failure } from '../../lib/contracts/failure.js';
import type { DisplayLocale, ProfileView } from '../../lib/contracts/profile.js';
import type { ReminderProfile } from '../../lib/contracts/reception/reminders.js';
import { historyPartition } from '../../lib/domain/account/account-scope.js';
import { pick } from '../../lib/domain/facts.js';
import type { DocumentProvider } from '../../lib/domain/sources/feishu/provider.js';
import { noticesFolder } from '../../lib/host/events/journal-files.js';
import { createNotificationProcess } from '../../lib/host/reception/notification-process.js';
import { assertSecureStorage } from '../../lib/host/secure-storage.js';
import type { Accounts } from '../account.js';
import type { Ground } from '../ground.js';

export interface ReminderNeeds {
  ground: Ground;
  accounts: Accounts;
  // Built later.
  receiver(): Pick<Receiver, 'bridge' | 'stopping' | 'receivingFailure' | 'deviceCapabilities' | 'start' | 'stop'>;
  router: { backgroundApi: ServiceCall };
  sources: { readonly receivers: Record<DocumentProvider, Pick<FeishuReferenceReceiver, 'publicState'>> };
}

const reminderProfile = (profile: ProfileView) =>
  pick(profile, [
    ...(['baseURL', 'spaceId', 'accountId', 'deviceId', 'feishu', 'lark'] as const),
    ...(['accountLocale', 'notificationsReset'] as const),
  ]) as ReminderProfile;

/** Messages on Feishu and Lark about new events. */
export function composeReminders({ ground, accounts, receiver, router, sources }: ReminderNeeds) {
  const { operations, places, platform, secureStorage, environments, publish, log } = ground;
  const { account, session, contexts } = accounts;
  const folderOf = (owner: ProfileView) => noticesFolder(places.statePath(owner), historyPartition(owner));

  const commands = createNotificationProcess({
    binary: places.bridgeBinary,
    environment: environments.agentEnv,
    bridgeEnvironment: environments.bridgeEnv,
    secrets: ground.secrets,
  });
  const notifications = createNotifications({
    async encrypt(text) {
      await assertSecureStorage(secureStorage, platform);
      return secureStorage.encryptText(text);
    },
    async decrypt(sealed) {
      await assertSecureStorage(secureStorage, platform);
      return (await secureStorage.decryptText(sealed)).text;
    },
    run: commands.run,
    current: sender,
    async applicationName(profile, provider) {
      const { source } = await sources.receivers[provider].publicState(profile);
      return source?.display_name;
    },
    log,
  });

  /** Only what receives may also remind. */
  function sender(): ReminderSender | null {
    const { bridge, deviceCapabilities } = receiver();
    const { profile: owner, epoch } = account;
    const mayGoOn = () => {
      const { stopping, receivingFailure } = receiver();
      const free = !operations.connectionBusy && !ground.quitRequested() && !stopping && !receivingFailure;
      return free && !accounts.maintenanceActive() && !ground.profile()?.paused;
    };
    const ready = bridge && owner && session.state.connected && deviceCapabilities?.handoffVersion === 2;
    if (!ready || !mayGoOn()) return null;
    return {
      profile: reminderProfile(owner),
      dir: folderOf(owner),
      guard() {
        const same = account.epoch === epoch && receiver().bridge === bridge && session.isCurrent(owner);
        if (!same || !mayGoOn()) throw new Failure('notification_sender_stopped');
      },
      report(error) {
        if (['notification_sender_stopped', 'notification_sender_busy'].includes(codeOf(error))) return;
        void log('notifications', '消息提醒暂不可用', { error: 'notification_worker_failed' });
      },
    };
  }

  function captureContext(): ReminderContext {
    const context = contexts.capture(reminderProfile);
    return {
      ...context,
      directory: folderOf(account.require()),
      assertCurrent() {
        context.assertCurrent();
        const held = operations.connectionBusy || ground.quitRequested();
        if (held) throw new Failure('selected_service_or_space_changed');
      },
    };
  }
  const settings = createNotificationSettings({
    captureContext,
    engine: notifications,
    state: () => router.backgroundApi('/api/v1/state'),
    receiving: {
      running: () => receiver().bridge !== null,
      stop: () => receiver().stop(false),
      start: () => receiver().start(),
    },
    save: ({ assertCurrent }, change) => account.update((profile) => ({ ...profile, ...change }), assertCurrent),
    changed: () => publish('receiver.changed'),
    legacy: commands.legacy,
  });

  accounts.follow({ reset: (owner) => notifications.reset(folderOf(owner)) });

  return {
    settings,
    /** For the receiver, which sends as long as it runs. */
    sending: {
      start: notifications.start,
      stop: notifications.stop,
      prepare(state: unknown, guard: () => void) {
        const owner = account.require();
        const legacy = async () => state ?? router.backgroundApi('/api/v1/state');
        return notifications.migrate(folderOf(owner), reminderProfile(owner), legacy, guard);
      },
    },
    get active() {
      const owner = ground.profile();
      return owner !== null && notifications.sending(folderOf(owner));
    },
    syncLocale: (locale: DisplayLocale, guard: () => void) =>
      notifications.syncLocale(folderOf(account.require()), locale, guard),
  };
}
