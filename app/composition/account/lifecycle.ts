import type { AccountLifecycle } from '../../lib/application/account/account-session.js';
import type { OfficialAuthorization } from '../../lib/application/account/official-authorization.js';
import type { AccountService, Capabilities, ServiceCall } from '../../lib/contracts/account.js';
import { codeOf, Failure } from '../../lib/contracts/failure.js';
import type { OperationLifecycle } from '../../lib/contracts/operations.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import type { Ground } from '../ground.js';

/** What a part does when the account changes. Each step goes through all parts, in the order in which they were built. */
export interface AccountFollower {
  /** Another account, or the same with another key, is about to be verified. */
  connecting?(): void;
  /** The stored account was read, if there is one. */
  loaded?(owner: ProfileView | null): void;
  connected?(owner: ProfileView): void;
  /** The set-up of this account begins anew. */
  reset?(owner: ProfileView): Promise<unknown> | void;
  /** The user has signed out. */
  cleared?(): void;
  /** The service has rejected the key. */
  invalidated?(): void;
  /** Waits for what the part is writing for the account. */
  drain?(): Promise<unknown>;
}

interface Dependencies {
  ground: Ground;
  storage: { readonly blocked: boolean };
  reception: { stop(remember: boolean): Promise<unknown> };
  coordination: { lifecycle: OperationLifecycle & { resumeWork(): void } };
  desktop: { started(): Promise<unknown> };
  account: Pick<AccountService, 'profile' | 'clearing'>;
  officialLogin: OfficialAuthorization;
  routes: { reset(): void; ensure(capabilities: Capabilities, send: ServiceCall): Promise<unknown> };
  /** A call for the account that is being connected. */
  send: ServiceCall;
  changed(): void;
}

/** When the account may change, and who hears of it. */
export function createAccountLifecycle(deps: Dependencies) {
  const { ground, storage, reception, coordination, account, officialLogin, routes, changed } = deps;
  const { operations, log } = ground;
  const followers: AccountFollower[] = [];
  const busy = () => new Failure('connection_operation_in_progress');

  const lifecycle: AccountLifecycle = {
    reserve(kind) {
      if (kind !== 'connect' && officialLogin.starting) throw busy();
      // The connect that ends a sign-in passes the admission that another drain has closed.
      const continuation = kind === 'connect' && Boolean(officialLogin.current?.completing);
      return coordination.lifecycle.reserve(`account-${kind}`, { continuation });
    },
    allowTrustedCallback: () => operations.drainingCallbacks,
    assertRecoverable() {
      const working = operations.connectionBusy || operations.activeRegistrations > 0;
      if (working || account.clearing || officialLogin.starting) throw busy();
    },
    storageBlocked: () => storage.blocked,
    quitting: ground.leaving,
    started: () => deps.desktop.started(),
    cancelAuthorization: () => officialLogin.cancel(),
    startAuthorization: () => coordination.lifecycle.resumeWork(),
    connecting() {
      routes.reset();
      followers.forEach((follower) => follower.connecting?.());
    },
    introduce: async (capabilities) => void (await routes.ensure(capabilities, deps.send).catch(() => {})),
    async drain() {
      for (const follower of followers) await follower.drain?.();
    },
    loaded: (owner) => followers.forEach((follower) => follower.loaded?.(owner)),
    // The scheduler starts with the release of the account's lease: beside it, the first jobs would find no room.
    connected: (owner) => followers.forEach((follower) => follower.connected?.(owner)),
    async reset(owner) {
      for (const follower of followers) await follower.reset?.(owner);
    },
    cleared() {
      officialLogin.clearError();
      followers.forEach((follower) => follower.cleared?.());
    },
    invalidated() {
      followers.forEach((follower) => follower.invalidated?.());
      changed();
      reception.stop(false).catch((error: unknown) => void log('runtime', codeOf(error), { error: codeOf(error) }));
    },
  };

  return { lifecycle, follow: (follower: AccountFollower) => void followers.push(follower) };
}
