import { Failure } from '../../../contracts/failure.js';
import type { Profile, ProfileView } from '../../../contracts/profile.js';
import { createFrozenViews } from '../../../domain/account/frozen-views.js';
import type { Dependencies } from '../account-session.js';
import { createConfigurationStore } from '../configuration-store.js';

export const accountChanged = () => new Failure('selected_service_or_space_changed');
export const accountBusy = () => new Failure('connection_operation_in_progress');

/** The one place that holds the account's profile, with what is known of its state. */
export function createHeldAccount({ files, lifecycle }: Pick<Dependencies, 'files' | 'lifecycle'>) {
  const views = createFrozenViews();
  let epoch = 0;
  let fence = new AbortController();

  const held = {
    profile: null as Profile | null,
    /** Why the stored profile can't be read, or ''. */
    readError: '',
    /** It is being signed out. */
    clearing: false,
    get view(): ProfileView | null {
      return views.view(held.profile);
    },
    viewOf: (profile: Profile) => views.view(profile),
    get epoch() {
      return epoch;
    },
    get signal() {
      return fence.signal;
    },

    store: createConfigurationStore({
      read: (): ProfileView => held.view!,
      async persist(value, guard): Promise<void> {
        await files.persist(value, guard);
        // A copy, since a patch may hand back the frozen view itself.
        held.profile = { ...value };
      },
      checkWritable: assertOpen,
    }),
    assertOpen,

    changeInPlace(profile: Profile, change: Partial<Profile>): void {
      Object.assign(profile, change);
      views.drop(profile);
    },

    /** Ends what still runs for the account, which learns why. */
    breakFence(reason: Error): void {
      const broken = fence;
      fence = new AbortController();
      broken.abort(reason);
    },

    /** From now on it is another account, or another login. */
    advance(): void {
      epoch++;
      held.breakFence(accountChanged());
    },
  };

  function assertOpen(): void {
    if (lifecycle.storageBlocked()) throw new Failure('storage_migration_failed');
    if (held.clearing && !lifecycle.allowTrustedCallback()) throw accountBusy();
  }

  return held;
}

export type HeldAccount = ReturnType<typeof createHeldAccount>;
