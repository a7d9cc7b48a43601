/*
 * Keeps the device's settings in memory and on disk and works out which language is shown. Reads
 * and changes pass through one queue, and a change first reads the file if that hasn't succeeded
 * yet, then validates, applies and stores. The account's language takes a second path: it is sent
 * to the service or observed in a summary, and is only taken over while the account it was meant
 * for is still signed in. A revision number decides between a choice made here and a summary that
 * was requested earlier.
 */
import type { AccountService } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { Preferences, PreferencesPatch, PreferencesSnapshot } from '../../contracts/preferences.js';
import type { DisplayLocale, ProfileView, UpdateProfile } from '../../contracts/profile.js';
import { sameAccount } from '../../domain/account/account-identity.js';
import { effectiveLocale, isDisplayLocale } from '../../domain/locale.js';
import { createSerialQueue } from '../../domain/serial-queue.js';
import {
  defaults,
  preferencesReadError,
  validatePreferences,
  type PreferencesStorage,
} from '../../host/account/preferences-file.js';

interface Dependencies {
  account: Pick<AccountService, 'profile' | 'epoch' | 'error' | 'clearing'>;
  storage: PreferencesStorage;
  system: {
    /** The user's languages, the preferred one first. */
    languages(): readonly string[];
    setLogin(enabled: boolean): Promise<void>;
    opensAtLogin(): Promise<boolean>;
  };
  manageLoginItem: boolean;
  /** The application is quitting. */
  blocked(): boolean;
  /** The local data couldn't be brought up to date. */
  storageBlocked(): boolean;
  updateProfile: UpdateProfile;
  /** Stores the language where the reminders read it. */
  syncLocale(value: DisplayLocale, guard: () => void): Promise<void>;
  api(endpoint: string, data: unknown): Promise<unknown>;
  updateTray(): void;
  log: Log;
  changed(): void;
}

/** The device's own settings, changed one at a time, and with them the language of everything that is shown. */
export function createPreferencesService(deps: Dependencies) {
  const { account, storage, system } = deps;
  const queue = createSerialQueue();
  let prefs: Preferences = { ...defaults };
  // False until a read has succeeded. Until then prefs holds mere defaults, which must not be
  // saved over an existing file.
  let loaded = false;
  let preferencesError = '';
  let startupError = '';
  // The last known language of the account, with the account and epoch it was learned for. It is
  // ignored as soon as either differs.
  let accountLanguage: { value?: DisplayLocale; accountId?: string; epoch: number } | undefined;
  // Raised when a change of the account's language begins and again when it ends, so a summary
  // requested before or during it is recognised as outdated.
  let localeRevision = 0;

  // The quit is checked when a task is added and not when it runs, so tasks already in the queue
  // still finish and drain() can wait for them.
  const queued = async <Result>(task: () => Promise<Result>): Promise<Result> => {
    if (deps.blocked()) throw new Failure('application_is_quitting');
    return queue.add(task);
  };

  const displayLocale = (): DisplayLocale => {
    const { profile, epoch } = account;
    // If known, the observed value is used even when it is undefined, which means that the account
    // has no usable language. Otherwise the profile's stored one serves.
    const known = profile && accountLanguage?.accountId === profile.accountId && accountLanguage?.epoch === epoch;
    return effectiveLocale(prefs, known ? accountLanguage?.value : profile?.accountLocale, system.languages());
  };

  const fail = (message: string, error: unknown) => {
    preferencesError = preferencesReadError(error);
    void deps.log('preferences', message, { error: preferencesError });
  };

  // Turns a failure into preferencesError and not into a rejection. The settings in memory stay as
  // they were, and a later successful read clears the error.
  const read = async () => {
    try {
      const stored = await storage.read();
      // If the file was lost, its login setting is unknown, so the system is asked. Taking the
      // default could switch on what the user had switched off.
      const isLost = deps.manageLoginItem && (await storage.state()) === 'lost';
      prefs = isLost ? { ...stored, launchAtLogin: await system.opensAtLogin() } : stored;
      loaded = true;
      preferencesError = '';
      deps.updateTray();
    } catch (error) {
      fail('本机偏好设置读取失败', error);
    }
    return { ready: !preferencesError };
  };

  const load = () => queued(read);

  const firstRun = async () => {
    if (deps.manageLoginItem) {
      try {
        await system.setLogin(prefs.launchAtLogin);
      } catch {
        // A refused login item doesn't stop the first run. The setting is stored as off, to agree
        // with the system, and the user is told.
        prefs = { ...prefs, launchAtLogin: false };
        startupError = '未能启用登录时启动，请重新开启开关。';
        void deps.log('preferences', '未能设置登录启动项', { level: 'error' });
      }
    }
    await storage.write(prefs);
  };

  const rememberAccountLocale = async (value: unknown, owner: ProfileView | null, epoch: number) => {
    if (!isDisplayLocale(value) || !owner?.accountId) return;
    // Runs again for each of the two stores below, as the account may change while the first one
    // is being written.
    const guard = () => {
      if (account.clearing || deps.storageBlocked()) throw new Failure('connection_operation_in_progress');
      if (account.epoch !== epoch || !sameAccount(account.profile, owner))
        throw new Failure('account_identity_changed');
    };
    await deps.updateProfile((profile) => ({ ...profile, accountLocale: value }), guard);
    await deps.syncLocale(value, guard);
  };

  const changeAccountLocale = async (value: DisplayLocale) => {
    const { profile, epoch } = account;
    try {
      await deps.api('/api/v1/account/preferences', { locale: value });
      // The service comes first. If it refuses, nothing has been stored on this computer.
      await rememberAccountLocale(value, profile, epoch);
      accountLanguage = { value, accountId: profile?.accountId, epoch };
    } finally {
      // Also raised after a failure, because the service may have taken the language although its
      // answer never came.
      localeRevision++;
    }
  };

  // Switches the login item, then writes the file, and only then replaces the settings in memory.
  // If a step fails, the memory still matches the file.
  const save = async (next: Preferences) => {
    const loginChanged = next.launchAtLogin !== prefs.launchAtLogin;
    const manage = loginChanged && deps.manageLoginItem;
    if (manage) await system.setLogin(next.launchAtLogin);
    try {
      await storage.write(next);
    } catch (error) {
      // Puts the login item back to its old state. Should that fail too, the caller still gets the
      // write error, which is the cause.
      if (manage) await system.setLogin(prefs.launchAtLogin).catch(() => undefined);
      throw error;
    }
    if (loginChanged) startupError = '';
    prefs = next;
    deps.updateTray();
    deps.changed();
  };

  return {
    async initialize(): Promise<{ ready: boolean }> {
      // A quit that begins here, and then fails, leads to a second call.
      if (deps.blocked() || !(await load()).ready) return { ready: false };
      try {
        // Defaults are only written if the file is new and the account has no error.
        if (!account.error && (await storage.state()) === 'new') await firstRun();
      } catch (error) {
        fail('本机偏好设置初始化失败', error);
      }
      return { ready: !preferencesError };
    },

    load,

    async change(patch: PreferencesPatch): Promise<Preferences> {
      // Splits the patch: the account's language goes to the service, the rest belongs to this
      // device. Copying also keeps later edits of the caller's object out of the queued task.
      const { accountLocale, ...own } = { ...patch };
      const ofAccount = accountLocale !== undefined;
      // Raised before queuing, so a summary that is already waiting in the queue is outdated from
      // this moment on.
      if (ofAccount) localeRevision++;
      return queued(async () => {
        if (account.error) throw new Failure(account.error);
        // Else a start-up cut short would have its defaults written over the user's choices.
        if (!loaded) await read();
        if (preferencesError) throw new Failure(preferencesError);
        if (ofAccount && !isDisplayLocale(accountLocale)) throw new Failure('invalid_locale');
        // Checked before the service is asked, so an invalid setting of the device doesn't leave
        // the account's language changed.
        const valid = validatePreferences(own);
        if (ofAccount) {
          await changeAccountLocale(accountLocale);
          // Replaces a locale given in the same patch: whoever sets the account's language wants
          // it shown here.
          valid.locale = 'account';
        }
        // Merges with the settings as they are when the task runs, so changes queued earlier are
        // included.
        await save({ ...prefs, ...valid });
        return { ...prefs };
      });
    },

    displayLocale,
    localeObservationRevision: () => localeRevision,

    /** Takes over what an account summary says, unless the language was changed here since the summary was asked for. */
    observeLocale: (value: unknown, owner: ProfileView | null, epoch: number, revision = localeRevision) =>
      queued(async () => {
        // The default revision is taken at the call, not here. A change that comes while this task
        // waits in the queue therefore makes it outdated too.
        if (revision !== localeRevision) return;
        // An unchanged language isn't written again, which spares the profile and the reminders a
        // write for each summary.
        if (value !== owner?.accountLocale) await rememberAccountLocale(value, owner, epoch);
        // Needed although the guard checks the same, because the line above may have been skipped
        // or may have ignored the value.
        if (account.epoch !== epoch || !sameAccount(account.profile, owner)) return;
        accountLanguage = { value: isDisplayLocale(value) ? value : undefined, accountId: owner?.accountId, epoch };
        deps.updateTray();
        deps.changed();
      }),

    drain: () => queue.idle(),

    // Hands out a copy of the settings, so that a caller can't alter the service's own, and works
    // out the language anew each time.
    snapshot: (): PreferencesSnapshot => ({
      preferences: { ...prefs },
      preferencesError,
      startupError,
      locale: displayLocale(),
    }),
  };
}

export type PreferencesService = ReturnType<typeof createPreferencesService>;
