import type { AccountContext } from '../../../contracts/account.js';
import type { PublishChange } from '../../../contracts/app-change.js';
import { Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import {
  notificationPlatforms,
  type DeviceNotificationsAnswer,
  type DeviceNotificationsInput,
  type NotificationPlatform,
  type NotificationReader,
  type ReceptionJob,
} from '../../../contracts/reception/signals.js';
import {
  captureSystemNotifications,
  configureSystemNotifications,
  readNotificationConfig,
} from '../../../repositories/reception/notification-sources.js';

interface Dependencies {
  platform: string;
  captureContext(): AccountContext<ProfileView>;
  inboxFile(owner: ProfileView): string;
  sources: Record<NotificationPlatform, NotificationReader>;
  /** Why the notifications can't be read, as a code. */
  failure(error: unknown): string;
  openPermissions(): Promise<unknown>;
  /** Starts a collection now. */
  collect(): Promise<unknown>;
  publish: PublishChange;
}

const actions = ['status', 'recheck', 'configure', 'permissions'];

/** The notifications of this Mac, and those that an iPhone mirrors to it. Their content is never kept. */
export function createNotificationIntake(deps: Dependencies) {
  const { sources, publish } = deps;
  /** By account and source, of this run of the application. */
  const statuses = new Map<string, string>();
  const key = (context: AccountContext<unknown>, provider: string) => `${context.scope}:${provider}`;

  async function probe(provider: NotificationPlatform): Promise<string> {
    try {
      await sources[provider]();
      return 'ready';
    } catch (error) {
      return deps.failure(error);
    }
  }

  async function execute(input: DeviceNotificationsInput): Promise<DeviceNotificationsAnswer> {
    const { action, provider, authorization_revision } = input ?? {};
    const known = deps.platform === 'darwin' && notificationPlatforms.includes(provider);
    if (!known) throw new Failure('notification_source_unavailable');
    if (!actions.includes(action)) throw new Failure('invalid_notification_action');
    const wanted = action === 'configure' ? input.enabled : undefined;
    if (action === 'configure' && typeof wanted !== 'boolean') throw new Failure('invalid_notification_settings');
    const context = deps.captureContext();
    if (authorization_revision !== context.revision) throw new Failure('selected_service_or_space_changed');
    const inbox = deps.inboxFile(context.owner);

    let config = readNotificationConfig(inbox, provider);
    let switched = wanted === false ? false : undefined;
    if (wanted || (action === 'recheck' && config.enabled)) {
      const { revision } = config;
      const status = await probe(provider);
      context.assertCurrent();
      config = readNotificationConfig(inbox, provider);
      // Unless somebody else has switched it meanwhile.
      if (config.revision === revision) {
        statuses.set(key(context, provider), status);
        if (wanted && status === 'ready') switched = true;
        if (!wanted && status === 'permission_required') switched = false;
      }
    }
    if (action === 'permissions') {
      await deps.openPermissions();
      context.assertCurrent();
      config = readNotificationConfig(inbox, provider);
    }
    if (switched !== undefined) {
      config = configureSystemNotifications(inbox, provider, switched);
      publish('connections.changed');
      if (switched) void deps.collect().catch(() => {});
    }
    return {
      enabled: config.enabled,
      legacy_scope: config.enabled && config.allApps !== true,
      status: statuses.get(key(context, provider)) ?? 'unchecked',
    };
  }

  /** Takes in what is new. Whether it may run is for the caller to know. */
  async function receive(job: ReceptionJob): Promise<void> {
    const context = deps.captureContext();
    const inbox = deps.inboxFile(context.owner);
    for (const provider of notificationPlatforms) {
      const config = readNotificationConfig(inbox, provider);
      if (!config.enabled) continue;
      const since = provider === 'mac-notifications' ? config.cursor : config.since;
      const apps = config.allApps ? undefined : config.apps;
      let records;
      try {
        records = await sources[provider]({ apps, since, rowid: config.rowid });
      } catch (error) {
        statuses.set(key(context, provider), deps.failure(error));
        continue;
      }
      job.assertCurrent();
      if (context.current().paused) return;
      statuses.set(key(context, provider), 'ready');
      if (captureSystemNotifications(inbox, provider, config.revision, records) > 0) publish('events.changed');
    }
  }

  /** As the account's connections show them. */
  const connections = (deps.platform === 'darwin' ? notificationPlatforms : []).map((provider) => ({
    provider,
    enabled: () => readNotificationConfig(deps.inboxFile(deps.captureContext().owner), provider).enabled,
    accessible: (scope: string) => statuses.get(`${scope}:${provider}`) === 'ready',
  }));

  return { execute, receive, connections };
}
