import type { Log } from '../../../contracts/log.js';
import type { DisplayLocale } from '../../../contracts/profile.js';
import type {
  ReminderAnswer,
  ReminderCredential,
  ReminderInput,
  ReminderPolicy,
  ReminderProfile,
  ReminderProvider,
  ReminderTarget,
} from '../../../contracts/reception/reminders.js';
import { systemTimers, type Now, type TimerHandle, type Timers } from '../../../contracts/time.js';
import { destinationKey, emptyPolicy, personForm } from '../../../domain/reception/reminder-rules.js';
import { appForm } from '../../../domain/sources/feishu/provider.js';
import { createSerialQueue } from '../../../domain/serial-queue.js';
import { logSetAside } from '../../../host/files.js';
import type { RunReminder } from '../../../host/reception/notification-process.js';
import { createReminderFiles } from '../../../host/reception/reminder-files.js';
import { takeOverReminders } from './former-reminders.js';
import { createReminderActions } from './reminder-actions.js';
import { newID } from './reminder-targets.js';

/** Whoever may send at the moment. */
export interface ReminderSender {
  profile: ReminderProfile;
  dir: string;
  /** Fails once it may no longer. */
  guard(): void;
  report(error: unknown): void;
}

interface Dependencies {
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(sealed: Uint8Array): Promise<string>;
  run: RunReminder;
  current(): ReminderSender | null;
  /** What the platform calls the account's own app, where that is known. */
  applicationName(profile: ReminderProfile, provider: ReminderProvider): Promise<string | undefined>;
  log: Log;
  now?: Now;
  timers?: Timers;
}

const pumpInterval = 5000;
/** These wait for the messages that are being sent, and hold back new ones. */
const changes = new Set<unknown>(['save', 'remove', 'test', 'delivery']);

/** Reminders about new events: to whom, how, and the sending while something receives. */
export function createNotifications(deps: Dependencies) {
  const { run, now = Date.now, timers = systemTimers } = deps;
  const files = createReminderFiles(deps);
  const chain = createSerialQueue();
  let changing = 0;
  let halted = true;
  let timer: TimerHandle | undefined;
  let pumping: { done: Promise<void>; controller: AbortController; folder?: string } | undefined;
  const sending = (folder: string) => pumping?.folder === folder;
  const act = createReminderActions({ ...deps, files, sending, now });

  function tick() {
    if (pumping || halted || changing > 0) return;
    const sender = deps.current();
    if (!sender) return;
    const running = { done: Promise.resolve(), controller: new AbortController() };
    pumping = running;
    running.done = pump(sender, running)
      .catch(sender.report)
      .finally(() => (pumping = undefined));
  }

  async function pump({ profile, dir, guard }: ReminderSender, running: NonNullable<typeof pumping>) {
    const policy = files.readPolicy(dir);
    if (!policy?.enabled) return;
    const credentials: Record<string, ReminderCredential> = {};
    for (const target of policy.targets.filter(({ enabled }) => enabled)) {
      // The Bridge says so where one is missing.
      const credential = await files.readCredential(dir, profile, target).catch(() => null);
      if (credential) credentials[target.id] = credential;
    }
    guard();
    if (halted) return;
    running.folder = dir;
    const answer = (await run('pump', { dir, credentials }, running.controller.signal)) as { damaged?: string[] };
    for (const file of answer.damaged ?? []) logSetAside(deps.log, file);
  }

  return {
    /**
     * Makes the policy where there is none, from that of this computer's earlier device id, or from the one contact that
     * the service used to remind.
     */
    migrate(
      folder: string,
      profile: ReminderProfile,
      getLegacy: () => Promise<unknown>,
      guard: () => void,
    ): Promise<ReminderPolicy> {
      return chain.add(async () => {
        guard();
        const existing = files.readPolicy(folder) ?? (await takeOverReminders(files, folder, profile, guard));
        if (existing) return existing;
        const legacy = profile.notificationsReset ? {} : ((await getLegacy()) as Record<string, unknown> | null);
        const policy = migrated(profile, legacy ?? {});
        guard();
        await files.writePolicy(folder, policy);
        return policy;
      });
    },

    syncLocale(folder: string, locale: unknown, guard: () => void): Promise<void> {
      return chain.add(async () => {
        guard();
        if (locale !== 'en' && locale !== 'zh-CN') return;
        const policy = files.readPolicy(folder);
        if (!policy || policy.accountLocale === locale) return;
        guard();
        await files.writePolicy(folder, { ...policy, accountLocale: locale satisfies DisplayLocale });
      });
    },

    reset: (folder: string): Promise<void> => chain.add(() => files.reset(folder)),

    async handle(
      folder: string,
      profile: ReminderProfile,
      input: ReminderInput,
      guard: () => void,
    ): Promise<ReminderAnswer> {
      const work = () => chain.add(() => act({ folder, profile }, input, guard));
      if (!changes.has(input?.action)) return work();
      changing++;
      try {
        await pumping?.done;
        return await work();
      } finally {
        changing--;
      }
    },

    /** Whether messages of this folder are being sent. */
    sending,

    start() {
      halted = false;
      if (!timer) {
        timer = timers.setInterval(tick, pumpInterval);
        timer.unref?.();
      }
      tick();
    },
    /** Resolves when nothing is being sent any more. */
    async stop() {
      halted = true;
      if (timer) timers.clearInterval(timer);
      timer = undefined;
      pumping?.controller.abort();
      await pumping?.done;
    },
  };
}

export type Notifications = ReturnType<typeof createNotifications>;

function migrated({ feishu }: ReminderProfile, legacy: Record<string, unknown>): ReminderPolicy {
  const policy = emptyPolicy();
  const { default_contact: address, notifications_enabled } = legacy;
  const known = feishu?.secret && appForm.test(feishu.appId) && typeof address === 'string' && personForm.test(address);
  if (!known) return policy;
  const destination = { appId: feishu.appId, receiver: 'open_id', address } as const;
  const key = destinationKey(destination);
  const shown = { name: '飞书提醒接收人', location: '已有飞书接收人' };
  const target: ReminderTarget = { id: newID(), kind: 'existing', enabled: true, ...destination, ...shown, key };
  return { ...policy, enabled: notifications_enabled === true, targets: [target] };
}
