import type { AccountService, Capabilities, Owner } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { Logger } from '../../contracts/log.js';
import type { ReservedOperation } from '../../contracts/operations.js';
import type { ProfilePatch, ProfileView } from '../../contracts/profile.js';
import type { AccountFiles } from '../../host/account/account-files.js';
import { createConnecting } from './session/connecting.js';
import { accountChanged, createHeldAccount } from './session/held-account.js';
import { createLoading } from './session/loading.js';
import { createSigningOut } from './session/signing-out.js';
import { createVerification } from './session/verifying.js';

type Login = Pick<Owner, 'baseURL' | 'key'> & Partial<Owner>;

/** When the account may change, and what happens around it. */
export interface AccountLifecycle {
  reserve(kind: 'connect' | 'erase' | 'recover'): ReservedOperation;
  allowTrustedCallback(): boolean;
  assertRecoverable(): void;
  storageBlocked(): boolean;
  quitting(): boolean;
  /** Settles when the application has come up. */
  started(): Promise<unknown>;
  cancelAuthorization(): void;
  startAuthorization(): void;
  /** Another login is about to be verified. */
  connecting(): void;
  /** Waits for what other services write for the account. */
  drain(): Promise<unknown>;
  loaded(profile: ProfileView | null): void;
  /** Makes this computer known to the official service. A failure is made up for by the first use. */
  introduce(capabilities: Capabilities): Promise<void>;
  connected(profile: ProfileView): void;
  /** The set-up of this account begins anew. */
  reset(owner: ProfileView): Promise<unknown> | void;
  cleared(): void;
  invalidated(): void;
}

export interface Dependencies {
  files: Pick<AccountFiles, 'read' | 'persist' | 'backupSelf' | 'migrate' | 'reset' | 'retained'>;
  client: {
    validateOrigin(baseURL: unknown): string;
    /** With the device header when the login has a device id. */
    capabilities(login: Login, signal?: AbortSignal): Promise<any>;
    /** Without the device header. */
    summary(login: Login, signal?: AbortSignal): Promise<any>;
    /** Best effort, and soon over. */
    pauseDevice(owner: ProfileView): Promise<void>;
  };
  lifecycle: AccountLifecycle;
  presentation: {
    changed(): void;
    clearAvatar(epoch: number): void;
    clearSession(owner: ProfileView | null, reset: boolean): Promise<unknown>;
    status(): Promise<unknown>;
    restart(): void;
  };
  log: Logger;
  /** 32 lowercase hex digits. */
  newDeviceId: () => string;
  /** Whether a stored profile of a self-hosted service may be loaded. */
  allowSelf: boolean;
  localQA?: boolean;
}

/** The only owner of the account's profile. Everybody else reads frozen views and writes patches. */
export function createAccountService(deps: Dependencies): AccountService {
  const held = createHeldAccount(deps);
  const verification = createVerification(held, deps);
  const { session } = verification;
  const loading = createLoading(held, deps);
  const signingOut = createSigningOut(held, deps);

  return {
    get profile() {
      return held.view;
    },
    get epoch() {
      return held.epoch;
    },
    get signal() {
      return held.signal;
    },
    get error() {
      return held.readError;
    },
    get clearing() {
      return held.clearing;
    },
    get cleanup() {
      return signingOut.cleanup;
    },
    get recovery() {
      return loading.recovery;
    },
    session,
    connect: createConnecting(held, verification, deps),
    load: loading.load,
    forget: signingOut.forget,
    recover: loading.recover,
    keyringChanged: loading.keyringChanged,
    async update(change: ProfilePatch, guard?: () => void) {
      const { profile: owner, epoch } = held;
      await held.store.update(change, () => {
        if (!owner || held.epoch !== epoch || !session.isCurrent(owner)) throw accountChanged();
        guard?.();
      });
    },
    drain: () => held.store.drain(),
    require() {
      held.assertOpen();
      if (!held.profile) throw new Failure('service_not_connected');
      if (held.readError) throw new Failure(held.readError);
      session.assert();
      return held.view!;
    },
    clearReadError() {
      held.readError = '';
    },
  };
}
