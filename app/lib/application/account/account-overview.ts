/*
 * Asks the service for the account summary and accepts the answer only if the account is still the
 * one that asked. Reading merges the summary with the window's language. Refreshing passes the
 * language on first, then the avatar and the name, and checks the account again in between because
 * observing the language takes time.
 */
import type { AccountAvatar } from '../../clients/account/account-avatar.js';
import type { AccountOverview, AccountService, LoginSession, ServiceCall } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { DisplayLocale, ProfileView } from '../../contracts/profile.js';

interface Dependencies {
  account: Pick<AccountService, 'profile' | 'epoch' | 'update'>;
  loginSession: Pick<LoginSession, 'isCurrent' | 'state'>;
  api: ServiceCall;
  preferences: {
    displayLocale(): DisplayLocale;
    localeObservationRevision(): number;
    observeLocale(value: unknown, owner: ProfileView | null, epoch: number, revision: number): unknown;
  };
  avatar: Pick<AccountAvatar, 'set'>;
}

/** The service's summary of the account, for the window and for what follows from it. */
export function createAccountOverview({ account, loginSession, api, preferences, avatar }: Dependencies) {
  async function query() {
    const { profile, epoch } = account;
    const isCurrent = () => account.epoch === epoch && loginSession.isCurrent(profile);
    const summary = await api('/api/v1/account');
    if (!isCurrent()) throw new Failure('account_identity_changed');
    return { summary, profile, epoch, isCurrent };
  }

  return {
    async read(): Promise<AccountOverview> {
      const { summary } = await query();
      // The window's locale comes after the spread to replace the summary's own, which moves to
      // accountLocale: 'en' in a 'zh-CN' window gives both.
      return { ...summary, locale: preferences.displayLocale(), accountLocale: summary?.locale ?? null };
    },

    async refresh(): Promise<void> {
      // Taken first: a language that the user chooses meanwhile wins.
      const revision = preferences.localeObservationRevision();
      const { summary, profile, epoch, isCurrent } = await query();
      await preferences.observeLocale(summary?.locale, profile, epoch, revision);
      // Stops without an error, unlike the check in query, and leaves the avatar and name alone.
      if (!isCurrent()) return;
      avatar.set(summary?.user?.avatarUrl, loginSession.state.revision);
      const name = summary?.user?.name;
      // An unchanged name writes nothing. The patch spreads latest rather than profile, so setup
      // changed during the request is kept.
      if (name !== profile?.accountName) await account.update((latest) => ({ ...latest, accountName: name }));
    },
  };
}
