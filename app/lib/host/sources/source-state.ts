import { join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { ProfileView } from '../../contracts/profile.js';
import { sha256 } from '../../domain/facts.js';
import { atomicJSON, logSetAside, readIfPresent, setDamagedAside } from '../files.js';
import { isLost, openJSON, sealJSON, type SecureEnvelope, type SecureStorage } from '../secure-storage.js';

type SourceProvider = 'feishu' | 'lark' | 'gitlab';
type SourceKind = 'local' | 'reference';
export type SourceOwner = Pick<ProfileView, 'baseURL' | 'spaceId' | 'accountId' | 'deviceId' | 'feishu' | 'lark'>;

/** Where a collector keeps its state for one account, device and, for references, platform application. */
export function sourceStateFile(
  root: string,
  owner: SourceOwner,
  kind: SourceKind = 'local',
  provider: SourceProvider = 'feishu',
): string {
  const app = provider === 'gitlab' ? '' : (owner[provider]?.appId ?? '');
  const binding = [
    owner.baseURL,
    owner.spaceId,
    owner.deviceId,
    ...(kind === 'reference' ? [app] : []),
    ...(owner.accountId ? [owner.accountId] : []),
  ];
  return join(root, `${provider}-${kind}-${sha256(binding.join('\0'))}.json`);
}

interface Dependencies {
  file: (owner: SourceOwner) => string;
  secureStorage: SecureStorage;
  /** Fails while nothing can be sealed. */
  available: () => Promise<void>;
  /** The code for a file of another version. */
  invalidVersion: string;
  log: Log;
}

/** The sealed state of a collector, one file an owner. */
export function createSourceState({ file, secureStorage, available, invalidVersion, log }: Dependencies) {
  async function open(text: string): Promise<any> {
    const envelope = JSON.parse(text) as SecureEnvelope | null;
    if (envelope?.version !== 1) throw new Failure(invalidVersion);
    return (await openJSON(secureStorage, envelope)).value;
  }

  /** Without what never opens again, a collector begins anew. */
  async function load(owner: SourceOwner): Promise<any> {
    const path = file(owner);
    const text = await readIfPresent(path);
    if (text === null) return null;
    try {
      return await open(text);
    } catch (error) {
      if (!(await isLost(secureStorage, error))) throw error;
      if (setDamagedAside(path, (now) => now === text)) logSetAside(log, path);
      return load(owner);
    }
  }

  return {
    load,
    async save(owner: SourceOwner, value: unknown): Promise<void> {
      await available();
      await atomicJSON(file(owner), await sealJSON(secureStorage, 1, value));
    },
  };
}
