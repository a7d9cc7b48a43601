import { readdir, readFile, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { Profile, ProfileView } from '../../contracts/profile.js';
import { sameAccount, type AccountKey } from '../../domain/account/account-identity.js';
import { accountFolder } from '../../domain/account/account-scope.js';
import { pick } from '../../domain/facts.js';
import { isRecord, parseJSON } from '../../domain/json.js';
import { atomicJSON, readIfPresent, setAside, unlessMissing } from '../files.js';
import { openJSON, sealJSON, type SecureStorage } from '../secure-storage.js';

interface Dependencies {
  root: () => string;
  secureStorage: SecureStorage;
  /** Fails while nothing can be sealed or opened. */
  available: () => Promise<void>;
  log: Log;
}

/** Not among them: the key, the way of signing in, and whatever was under way. */
const settings = [
  'baseURL',
  'spaceId',
  'accountId',
  'deviceId',
  'agent',
  'agentVersion',
  'integration',
  'runtimes',
  'openClawPaused',
  'onboardingComplete',
  'setupPrepared',
  'dispatchVersion',
  'localReset',
  'notificationsReset',
  'integrationFence',
  'localNotificationContact',
] as const satisfies (keyof Profile)[];
const platforms = ['feishu', 'lark', 'gitlab'] as const satisfies (keyof Profile)[];

/** What an account's folder keeps for its next sign-in: plain settings, and sealed platform credentials beside them. */
export function createLocalCredentials({ root, secureStorage, available, log }: Dependencies) {
  const settingsFile = (account: AccountKey) => join(accountFolder(root(), account), 'local-connection.json');
  const credentialsFile = (account: AccountKey) => join(accountFolder(root(), account), 'saved-connection.json');

  async function remember(profile: ProfileView, { credentials = true } = {}): Promise<void> {
    // Whoever has connected a platform since the reset wants it back.
    const connected = platforms.some((name) => Object.keys(profile[name] ?? {}).length > 0);
    const localReset = profile.localReset && !(credentials && connected);
    await atomicJSON(settingsFile(profile), { version: 1, ...pick({ ...profile, localReset }, settings) });
    if (!credentials) return;
    await available();
    const kept = pick(profile, ['baseURL', 'spaceId', 'accountId', ...platforms]);
    await atomicJSON(credentialsFile(profile), await sealJSON(secureStorage, 1, kept));
  }

  async function restore(baseURL: string, spaceId: string, accountId?: string): Promise<Partial<Profile>> {
    const account = { baseURL, spaceId, accountId };
    const kept = await readKept(settingsFile(account));
    if (kept === 'damaged') {
      // Only the settings tell whether the credentials were reset.
      await leave(credentialsFile(account));
      return {};
    }
    const sealed = kept?.localReset === true ? null : await readKept(credentialsFile(account));
    const secrets = sealed && sealed !== 'damaged' ? await openKept(credentialsFile(account), sealed) : null;
    if (!kept && !secrets) return {};

    for (const found of [kept, secrets]) {
      if (found && !sameAccount(found, account)) throw new Failure('saved_connection_binding_mismatch');
    }
    return { ...pick(kept, settings), ...pick(secrets, platforms), paused: true };
  }

  async function readKept(file: string): Promise<Record<string, any> | 'damaged' | null> {
    const text = await readIfPresent(file);
    if (text === null) return null;
    const record: unknown = parseJSON(text);
    if (!isRecord(record)) {
      await leave(file);
      return 'damaged';
    }
    if (record.version !== 1) throw new Failure('saved_connection_version_unsupported');
    return record;
  }

  async function openKept(file: string, envelope: Record<string, any>): Promise<any> {
    await available();
    try {
      return (await openJSON(secureStorage, { encrypted: String(envelope.encrypted) })).value;
    } catch {
      await leave(file);
      return null;
    }
  }

  /** A file that nobody can read any more would keep its account from ever connecting again. */
  async function leave(file: string): Promise<void> {
    // While the storage is away, it may be the storage and not the file.
    await available();
    if ((await setAside(file)) !== null) void log('credentials', 'saved_connection_damaged', { file });
  }

  /** Removes the stored profile and those of its copies that hold the same account. */
  async function clear(owner?: ProfileView | null): Promise<void> {
    const entries = (await unlessMissing(readdir(root(), { withFileTypes: true }))) ?? [];
    for (const entry of entries) {
      const file = join(root(), entry.name);
      const copy = entry.isFile() && entry.name.startsWith('service.json.');
      if (copy && owner && (await holds(file, owner))) await unlessMissing(unlink(file));
    }
    // Last, so that a sign-out cut short can be repeated for the same owner.
    await unlessMissing(unlink(join(root(), 'service.json')));
  }

  async function holds(file: string, owner: ProfileView): Promise<boolean> {
    try {
      const envelope = parseJSON(await readFile(file, 'utf8'));
      if (![1, 2].includes(envelope?.version) || typeof envelope.encrypted !== 'string') return false;
      await available();
      return sameAccount((await openJSON(secureStorage, { encrypted: envelope.encrypted })).value, owner);
    } catch {
      return false;
    }
  }

  return { remember, restore, clear };
}
