import type { AccountService, Capabilities, Owner } from '../../contracts/account.js';
import { Failure, systemCode } from '../../contracts/failure.js';
import type { Logger } from '../../contracts/log.js';
import type { ReservedOperation } from '../../contracts/operations.js';
import type { Profile, ProfilePatch, ProfileView } from '../../contracts/profile.js';
import { accountIdentity, sameAccount } from '../../domain/account/account-identity.js';
import { credentialReadError } from '../../domain/account/credential-errors.js';
import { createFrozenViews } from '../../domain/account/frozen-views.js';
import { freshConnection } from '../../domain/account/setup-reset-view.js';
import type { AccountFiles } from '../../host/account/account-files.js';
import { createConfigurationStore } from './configuration-store.js';
import { createCredentialSession } from './credential-session.js';

type Login = Pick<Owner, 'baseURL' | 'key'> & Partial<Owner>;

/** When the account may change, and what happens around it. */
export interface AccountLifecycle {
  reserve(kind: 'connect' | 'erase' | 'recover'): ReservedOperation;
  allowTrustedCallback(): boolean;
  assertRecoverable(): void;
  storageBlocked(): boolean;
  quitting(): boolean;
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

const accountChanged = () => new Failure('selected_service_or_space_changed');
const busy = () => new Failure('connection_operation_in_progress');

/** The only owner of the account's profile. Everybody else reads frozen views and writes patches. */
export function createAccountService(deps: Dependencies): AccountService {
  const { files, client, lifecycle, presentation, log } = deps;
  const views = createFrozenViews();
  let profile: Profile | null = null;
  let epoch = 0;
  let fence = new AbortController();
  let readError = '';
  let clearing = false;
  let cleanup: Promise<unknown> | null = null;
  let recovery: Promise<{ ready: boolean }> | null = null;

  const currentView = (): ProfileView | null => views.view(profile);

  const store = createConfigurationStore({
    read: () => currentView()!,
    async persist(value, guard) {
      await files.persist(value, guard);
      // A copy, since a patch may hand back the frozen view itself.
      profile = { ...value };
    },
    checkWritable() {
      if (lifecycle.storageBlocked()) throw new Failure('storage_migration_failed');
      if (clearing && !lifecycle.allowTrustedCallback()) throw busy();
    },
  });

  /** Ends what still runs for the account, which learns why. */
  function breakFence(reason: Error): void {
    const broken = fence;
    fence = new AbortController();
    broken.abort(reason);
  }

  function advance(): void {
    epoch++;
    breakFence(accountChanged());
  }

  function changeInPlace(held: Profile, change: Partial<Profile>): void {
    Object.assign(held, change);
    views.drop(held);
  }

  // Verifying

  const session = createCredentialSession({
    getProfile: () => profile,
    async verify(owner) {
      const { signal } = fence;
      const capabilities = await client.capabilities(owner, signal);
      if (capabilities?.spaceId !== owner.spaceId) throw accountChanged();
      await verifyOwner(owner as Profile, signal);
    },
    onInvalidated(refusal) {
      breakFence(refusal);
      lifecycle.invalidated();
    },
    onChecked: presentation.changed,
  });

  async function verifyOwner(owner: Profile, signal?: AbortSignal): Promise<void> {
    if (owner.mode !== 'official') return;
    const summary: unknown = await client.summary(owner, signal);
    if (owner.accountId ? !session.isCurrent(owner) : owner !== profile) throw accountChanged();
    const accountId = accountIdentity(summary);
    if (!owner.accountId) await adopt(owner, accountId);
    else if (owner.accountId !== accountId) throw new Failure('account_identity_changed');
  }

  /** Gives a profile from before account ids its id, and moves what it has stored. */
  async function adopt(owner: Profile, accountId: string): Promise<void> {
    const assertHeld = () => {
      if (owner !== profile) throw accountChanged();
    };
    await files.migrate(views.view(owner), accountId);
    assertHeld();
    await files.retained.remember({ ...views.view(owner), accountId });
    assertHeld();
    // The session must hold this very object by now, or the id would make it another login.
    session.isCurrent(owner);
    changeInPlace(owner, { accountId });
    await store.update((latest) => latest, assertHeld);
  }

  // Connecting

  async function connect(baseURL: string, key: string, mode: 'self' | 'official' = 'self') {
    const release = lifecycle.reserve('connect');
    try {
      if (mode !== 'official') lifecycle.cancelAuthorization();
      if (readError) throw new Failure(readError);
      await release.prepare();
      lifecycle.connecting();

      const login = { baseURL: checkedOrigin(baseURL, mode), key: checkedKey(key) };
      const capabilities = checkedCapabilities(await client.capabilities(login));
      const { spaceId } = capabilities;
      const accountId = mode === 'official' ? accountIdentity(await client.summary(login)) : undefined;
      if (profile && isLegacyOf(profile, { ...login, spaceId })) await verifyOwner(profile);

      const target = { ...login, spaceId, accountId, mode };
      const again = sameAccount(profile, target);
      const restored = again ? {} : await files.retained.restore(login.baseURL, spaceId, accountId);
      if (profile && !again) await files.retained.remember(currentView()!);
      await store.update((latest) => {
        const base: Partial<ProfileView> = again ? latest : restored;
        return {
          ...base,
          ...target,
          deviceId: base.deviceId || deps.newDeviceId(),
          agent: base.agent ?? '',
          integrationFence: base.integrationFence ?? accountId !== undefined,
        };
      });

      advance();
      session.accept(profile!);
      readError = '';
      // It may change the device id, so it comes before anybody reads.
      await lifecycle.introduce(capabilities);
      lifecycle.connected(currentView()!);
      presentation.changed();
      void log('service', '服务连接成功', { baseURL: login.baseURL, spaceId });
      return { capabilities };
    } finally {
      release();
    }
  }

  function checkedOrigin(baseURL: string, mode: 'self' | 'official'): string {
    if (deps.localQA && mode === 'self' && URL.canParse(baseURL) && new URL(baseURL).hostname !== '127.0.0.1') {
      throw new Failure('local_qa_service_required');
    }
    return client.validateOrigin(baseURL);
  }

  // Loading

  async function load(guard?: () => void): Promise<boolean> {
    const previous = profile;
    try {
      const stored = await files.read().catch((error: unknown) => {
        if (systemCode(error) === 'ENOENT') return null;
        throw error;
      });
      if (stored) guard?.();
      profile = stored?.profile ?? null;
      if (stored?.rewrite) await store.update((latest) => latest, guard);
      if (profile && profile.mode !== 'official' && !deps.allowSelf) {
        await files.backupSelf();
        profile = null;
      }
      readError = '';
      lifecycle.loaded(currentView());
      return true;
    } catch (error) {
      profile = previous;
      if (!lifecycle.quitting()) readError = credentialReadError(error);
      void log('credentials', '凭证读取失败', { error: credentialReadError(error) });
      return false;
    }
  }

  async function recover(input: { action?: 'read' | 'restart' } = {}) {
    const action = typeof input === 'object' && input !== null ? (input.action ?? 'read') : undefined;
    if (action !== 'read' && action !== 'restart') throw new Failure('invalid_credential_recovery_action');
    if (lifecycle.storageBlocked()) throw new Failure('storage_migration_failed');
    if (lifecycle.quitting()) throw new Failure('application_is_quitting');
    if (!readError) return { ready: true };
    if (recovery && action === 'read') return recovery;
    lifecycle.assertRecoverable();
    if (action === 'restart') {
      presentation.restart();
      return { restarting: true as const };
    }
    const release = lifecycle.reserve('recover');
    recovery = readAgain(release).finally(() => {
      release();
      recovery = null;
      presentation.changed();
    });
    return recovery;
  }

  async function readAgain(lease: ReservedOperation): Promise<{ ready: boolean }> {
    advance();
    const started = epoch;
    try {
      await store.drain();
      await lease.prepare();
      const ready = await load(() => {
        if (lifecycle.quitting()) throw new Failure('application_is_quitting');
        if (epoch !== started) throw busy();
      });
      return { ready };
    } catch (error) {
      if (!lifecycle.quitting()) readError = credentialReadError(error);
      void log('credentials', '本机凭证重试未完成', { error: credentialReadError(error) });
      return { ready: false };
    }
  }

  // Signing out

  async function forget(all = false): Promise<unknown> {
    if (cleanup) throw busy();
    cleanup = erase(all).finally(() => {
      cleanup = null;
      if (!lifecycle.quitting()) lifecycle.startAuthorization();
    });
    return cleanup;
  }

  async function erase(all: boolean): Promise<unknown> {
    const release = lifecycle.reserve('erase');
    clearing = true;
    try {
      advance();
      presentation.clearAvatar(epoch);
      lifecycle.cancelAuthorization();
      await store.drain();
      await release.prepare();
      if (profile) {
        changeInPlace(profile, { paused: true });
        await pauseDevice(currentView()!);
        if (all) await resetSetup(profile);
        else await files.retained.remember(currentView()!);
      }
      const owner = currentView();
      await files.retained.clear(owner);
      await log.clear();
      await presentation.clearSession(owner, all);
      profile = null;
      readError = '';
      lifecycle.cleared();
      presentation.changed();
      return await presentation.status();
    } catch (error) {
      if (!['EACCES', 'EPERM', 'EISDIR', 'EROFS'].includes(systemCode(error) ?? '')) throw error;
      throw new Failure('local_credentials_clear_failed', { cause: error });
    } finally {
      clearing = false;
      release();
    }
  }

  async function pauseDevice(owner: ProfileView): Promise<void> {
    try {
      await client.pauseDevice(owner);
    } catch {
      void log('credentials', '本机接收已停止，远端停用未确认', { error: 'device_pause_unconfirmed' });
    }
  }

  /** Writes the reset profile first: after a crash the next start has the account with a reset setup. */
  async function resetSetup({ key, mode }: Profile): Promise<void> {
    const before = currentView()!;
    await lifecycle.drain();
    const reset = { ...freshConnection(before), key, mode };
    await files.persist(reset);
    profile = { ...reset };
    await files.retained.remember(reset, { credentials: false });
    await lifecycle.reset(before);
    await files.reset(before);
  }

  return {
    get profile() {
      return currentView();
    },
    get epoch() {
      return epoch;
    },
    get signal() {
      return fence.signal;
    },
    get error() {
      return readError;
    },
    get clearing() {
      return clearing;
    },
    get cleanup() {
      return cleanup;
    },
    get recovery() {
      return recovery;
    },
    session,
    connect,
    load,
    forget,
    recover,
    async update(change: ProfilePatch, guard?: () => void) {
      const owner = profile;
      const started = epoch;
      await store.update(change, () => {
        if (!owner || epoch !== started || !session.isCurrent(owner)) throw accountChanged();
        guard?.();
      });
    },
    drain: () => store.drain(),
    require() {
      if (lifecycle.storageBlocked()) throw new Failure('storage_migration_failed');
      if (clearing && !lifecycle.allowTrustedCallback()) throw busy();
      if (!profile) throw new Failure('service_not_connected');
      if (readError) throw new Failure(readError);
      session.assert();
      return currentView()!;
    },
    clearReadError() {
      readError = '';
    },
  };
}

function checkedKey(key: unknown): string {
  // The HTTP client quotes a header it refuses, so nothing else may get that far.
  if (typeof key !== 'string' || !/^[\x20-\x7e]{32,}$/.test(key)) throw new Failure('invalid_api_key');
  return key;
}

function checkedCapabilities(answer: any): Capabilities {
  if (answer?.apiVersion !== 'v1' || typeof answer.spaceId !== 'string') {
    throw new Failure('unsupported_service_version');
  }
  return answer as Capabilities;
}

/** Whether this is the same login, stored before profiles had account ids. */
function isLegacyOf(profile: Profile, login: Pick<Owner, 'baseURL' | 'spaceId' | 'key'>): boolean {
  return (
    profile.mode === 'official' &&
    !profile.accountId &&
    profile.baseURL === login.baseURL &&
    profile.spaceId === login.spaceId &&
    profile.key === login.key
  );
}
