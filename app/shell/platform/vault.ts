import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { codeOf, Failure } from '../../lib/contracts/failure.js';
import { parseJSON } from '../../lib/domain/json.js';
import { atomicJSON, readIfPresent } from '../../lib/host/files.js';
import type { Vault } from '../shell.js';
import { createKeyring, type Keyring } from './keyring.js';

/** Nine bytes, so that every sealed value begins alike in Base64 too. */
const mark = Buffer.from('tavirn-1:');
const markInFiles = mark.toString('base64');
const nonceBytes = 12;
const tagBytes = 16;

interface Dependencies {
  dataFolder: () => string;
  keyring?: Keyring;
  /** One line for the log or the terminal when the vault can't be used. */
  report?: (line: string) => void;
}

/**
 * Seals texts with a key that only the system's keyring keeps. Each data folder has a key of its own, named in its
 * "vault.json": two folders never overwrite each other's key, and a folder that is moved or renamed keeps it.
 */
export function createVault({ dataFolder, keyring = createKeyring(), report }: Dependencies): Vault & { stop(): void } {
  let key: Promise<Buffer> | undefined;

  function currentKey(): Promise<Buffer> {
    key ??= readOrMakeKey().catch((error: unknown) => {
      key = undefined;
      throw error;
    });
    return key;
  }

  async function readOrMakeKey(): Promise<Buffer> {
    const file = join(dataFolder(), 'vault.json');
    const name = await keyName(file);
    const stored = name === null ? null : await keyring.read(name);
    if (stored?.length === 32) return stored;
    // Another key would lock the sign-in for ever, and the old one may only be away.
    if (await holdsSignIn(dataFolder())) throw new Failure('vault_key_missing');

    const fresh = randomBytes(32);
    const freshName = `data-${randomBytes(8).toString('hex')}`;
    const kept = await keyring.store(freshName, fresh);
    if (!kept?.equals(fresh)) throw new Failure('system_keychain_unavailable');
    await atomicJSON(file, { version: 1, key: freshName });
    return fresh;
  }

  return {
    async available() {
      try {
        await currentKey();
        return true;
      } catch (error) {
        report?.(explain(error));
        // "No" would have the user unlock a keyring that is open.
        if (codeOf(error) === 'vault_key_missing') throw error;
        return false;
      }
    },
    async seal(text) {
      const nonce = randomBytes(nonceBytes);
      const cipher = createCipheriv('aes-256-gcm', await currentKey(), nonce).setAAD(mark);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([mark, nonce, cipher.getAuthTag(), body]);
    },
    async open(sealed) {
      const bytes = Buffer.from(sealed);
      const start = mark.length + nonceBytes + tagBytes;
      if (bytes.length < start || !bytes.subarray(0, mark.length).equals(mark))
        throw new Failure('vault_value_invalid');
      const nonce = bytes.subarray(mark.length, mark.length + nonceBytes);
      const decipher = createDecipheriv('aes-256-gcm', await currentKey(), nonce, { authTagLength: tagBytes });
      decipher.setAAD(mark).setAuthTag(bytes.subarray(start - tagBytes, start));
      try {
        const text = Buffer.concat([decipher.update(bytes.subarray(start)), decipher.final()]).toString('utf8');
        return { text, sealAgain: false };
      } catch (cause) {
        throw new Failure('vault_value_invalid', { cause });
      }
    },
    stop: () => keyring.stop(),
  };
}

/** Null also for a file that can't be parsed: it names no key any more. */
async function keyName(file: string): Promise<string | null> {
  const value: { version?: unknown; key?: unknown } | null | undefined = parseJSON((await readIfPresent(file)) ?? '');
  if (!value) return null;
  if (value.version !== 1 || typeof value.key !== 'string') throw new Failure('vault_file_invalid');
  return value.key;
}

/** Nothing else that is sealed may keep the user from signing in again, which needs a new key. */
async function holdsSignIn(folder: string): Promise<boolean> {
  const text = await readIfPresent(join(folder, 'service.json'));
  return text?.includes(markInFiles) ?? false;
}

function explain(error: unknown): string {
  if (codeOf(error) === 'vault_key_missing') {
    return `The key to the saved login isn't in this session's keyring. Start Tavirn where it is, or log in again.`;
  }
  const cause = error instanceof Error && error.cause ? `: ${codeOf(error.cause)}` : `: ${codeOf(error)}`;
  return `The system keyring can't be used, so nothing secret can be saved${cause}.`;
}
