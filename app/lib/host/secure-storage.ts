import type { Vault } from '../../shell/shell.js';
import { codeOf, Failure } from '../contracts/failure.js';

export interface SecureStorage {
  encryptionAvailable(): Promise<boolean>;
  encryptText(text: string): Promise<Uint8Array>;
  decryptText(sealed: Uint8Array): Promise<{ text: string; sealAgain: boolean }>;
}

/** The form of every JSON file that holds secrets. */
export interface SecureEnvelope {
  version: number;
  /** Base64 of the sealed JSON text. */
  encrypted: string;
}

/**
 * The system's secure storage. Some Linux back ends fall back to sealing with a publicly known key, while they still
 * call themselves available; such values begin with "v10" and are neither written nor opened.
 */
export function createSecureStorage(native: Vault, platform: NodeJS.Platform = process.platform): SecureStorage {
  const unsafe = (sealed: Uint8Array) =>
    platform === 'linux' && Buffer.from(sealed.subarray(0, 3)).toString('latin1') === 'v10';

  async function encryptText(text: string): Promise<Uint8Array> {
    const sealed = await native.seal(text);
    if (unsafe(sealed)) throw new Failure('system_keychain_unavailable');
    return sealed;
  }

  return {
    async encryptionAvailable() {
      if (!(await native.available())) return false;
      if (platform !== 'linux') return true;
      return encryptText('Tavirn secure storage check').then(
        () => true,
        () => false,
      );
    },
    encryptText,
    async decryptText(sealed) {
      if (unsafe(sealed)) throw new Failure('system_keychain_unavailable');
      return native.open(sealed);
    },
  };
}

/** Fails with the code that tells the user which storage is missing. */
export async function assertSecureStorage(
  storage: SecureStorage,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  if (await storage.encryptionAvailable()) return;
  throw new Failure(platform === 'linux' ? 'linux_secret_store_unavailable' : 'system_keychain_unavailable');
}

/**
 * Whether a sealed file will never open again, judged by how that failed: it is damaged, or the keyring has lost its
 * key. While the storage is away, nobody knows.
 */
export async function isLost(storage: SecureStorage, failure: unknown): Promise<boolean> {
  const damaged = failure instanceof SyntaxError || codeOf(failure) === 'vault_value_invalid';
  return damaged && (await storage.encryptionAvailable());
}

export async function sealJSON(storage: SecureStorage, version: number, value: unknown): Promise<SecureEnvelope> {
  const sealed = await storage.encryptText(JSON.stringify(value));
  return { version, encrypted: Buffer.from(sealed).toString('base64') };
}

export async function openJSON(
  storage: SecureStorage,
  { encrypted }: Pick<SecureEnvelope, 'encrypted'>,
): Promise<{ value: any; sealAgain: boolean }> {
  const { text, sealAgain } = await storage.decryptText(Buffer.from(encrypted, 'base64'));
  return { value: JSON.parse(text), sealAgain };
}
