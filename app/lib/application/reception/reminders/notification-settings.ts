/*
 * Stands between the callers and the reminder engine, and sees to the order around each request. A
 * context is captured first and its `assertCurrent` is called again after awaited steps, so that
 * work begun for one account does not go on for another. Commands are preceded by migration and a
 * sync of the language, and followed by another sync and `changed()`, while queries go straight to
 * the engine. The two methods for older settings stop receiving before they save what it depends
 * on.
 */
import type { AccountContext } from '../../../contracts/account.js';
import { Failure } from '../../../contracts/failure.js';
import type { PlatformApp, Profile } from '../../../contracts/profile.js';
import type {
  LegacyReminderInput,
  ReminderAnswer,
  ReminderInput,
  ReminderProfile,
} from '../../../contracts/reception/reminders.js';
import { personForm } from '../../../domain/reception/reminder-rules.js';
import type { Notifications } from './reminders.js';

/** The reminders of one account. */
export type ReminderContext = AccountContext<ReminderProfile> & { directory: string };
type Guard = Pick<AccountContext<unknown>, 'assertCurrent'>;

interface Dependencies {
  /** Its check also fails while something holds the whole connection. */
  captureContext(): ReminderContext;
  engine: Pick<Notifications, 'migrate' | 'syncLocale' | 'handle'>;
  /** The account as the service knows it. */
  state(): Promise<unknown>;
  receiving: { running(): boolean; stop(): Promise<unknown>; start(): Promise<unknown> };
  save(guard: Guard, change: Partial<Profile>): Promise<void>;
  changed(): void;
  legacy(input: LegacyReminderInput, candidate: Pick<PlatformApp, 'appId' | 'secret'>): Promise<unknown>;
}

/**
 * An action must be in one of these two sets. Being in `commands` is what makes `execute` prepare,
 * sync the language and report a change.
 */
const queries = new Set<unknown>(['status', 'lookup', 'groups']);
const commands = new Set<unknown>(['save', 'policy', 'toggle', 'remove', 'test', 'delivery']);

/** What the window and the service's older settings ask of the reminders. */
export function createNotificationSettings(deps: Dependencies) {
  const { engine, receiving, save } = deps;
  // The run that callers of `prepare` share while it lasts. Commands do not use it, as they
  // prepare with the context they captured themselves.
  let preparing: Promise<void> | undefined;

  async function syncLocale({ directory, owner, assertCurrent }: ReminderContext) {
    await engine.syncLocale(directory, owner.accountLocale ?? 'en', assertCurrent);
    assertCurrent();
  }

  async function prepared(context: ReminderContext) {
    const { directory, owner, assertCurrent } = context;
    // Migration goes first so that there is a policy by the time the language is given to it. The
    // check between the two ends the work if the account has changed meanwhile.
    await engine.migrate(directory, owner, deps.state, assertCurrent);
    assertCurrent();
    await syncLocale(context);
  }

  return {
    /** Makes the policy where there is none, and gives it the account's language. */
    prepare(): Promise<void> {
      // The async wrapper turns a throw of `captureContext` into a rejection of the shared
      // promise. `finally` clears the field on success and on failure, so a failed run does not
      // keep later calls from trying again.
      preparing ??= (async () => prepared(deps.captureContext()))().finally(() => (preparing = undefined));
      return preparing;
    },

    async execute(input: ReminderInput): Promise<ReminderAnswer> {
      const context = deps.captureContext();
      const { directory, owner, assertCurrent } = context;
      const command = commands.has(input?.action);
      // A null input or one without an action is in neither set and ends here, before anything is
      // prepared.
      if (!command && !queries.has(input?.action)) throw new Failure('invalid_notification_action');
      if (command) await prepared(context);
      const answer = await engine.handle(directory, owner, input, assertCurrent);
      assertCurrent();
      if (command) {
        // The command may have written a different policy, so the language is given once more
        // before others hear of the change.
        await syncLocale(context);
        deps.changed();
      }
      return answer;
    },

    /** After a reset the service's older settings count again as soon as the user touches them. */
    async afterRemote(
      context: Guard & { owner: { notificationsReset?: boolean } },
      endpoint: string,
      data: unknown,
    ): Promise<void> {
      if (!context.owner.notificationsReset || !data) return;
      if (endpoint === '/api/v1/default') {
        const { id } = data as { id?: string };
        await save(context, { localNotificationContact: id });
      }
      if (endpoint === '/api/v1/connections/feishu/notifications') {
        // Remembers whether receiving ran, so that it is not started for a user who had it off.
        // The flag is saved between stop and start, and the check before the start keeps it from
        // running for an account that is no longer current.
        const ran = receiving.running();
        if (ran) await receiving.stop();
        await save(context, { notificationsReset: false });
        context.assertCurrent();
        if (ran) await receiving.start();
      }
    },

    /** The older commands for the account's one Feishu app. */
    async legacy(input: LegacyReminderInput): Promise<unknown> {
      const { action, mobile, id } = input ?? {};
      if (!['configure', 'lookup', 'test'].includes(action)) throw new Failure('invalid_channel_action');
      const { owner, assertCurrent } = deps.captureContext();
      // For `lookup` and `test` this stays empty, so an app id or secret in their input is ignored
      // and the stored app is used.
      const given: Partial<LegacyReminderInput> = action === 'configure' ? input : {};
      // An empty string counts as not given. With `cli_1` stored and only a new secret entered,
      // the pair becomes `cli_1` and the new secret.
      const appId = given.appId || owner.feishu?.appId;
      const secret = given.secret || owner.feishu?.secret;
      if (!appId || !secret) throw new Failure('feishu_not_configured');
      const isMobile = typeof mobile === 'string' && mobile !== '' && mobile.length <= 64;
      if (action === 'lookup' && !isMobile) throw new Failure('invalid_mobile');
      if (action === 'test' && !personForm.test(String(id))) throw new Failure('invalid_contact');

      // The input has passed its checks by now. The new app is saved after `deps.legacy` has
      // accepted it, so a failure there leaves the stored one as it was.
      if (action === 'configure' && receiving.running()) await receiving.stop();
      assertCurrent();
      const answer = await deps.legacy(input, { appId, secret });
      assertCurrent();
      if (action === 'configure') {
        await save({ assertCurrent }, { feishu: { appId, secret }, localReset: false });
        deps.changed();
      }
      return answer;
    },
  };
}
