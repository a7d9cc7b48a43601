/*
 * Seals text with AES-256-GCM under a key held in memory. A sealed value is 12 bytes of nonce, 16
 * of tag, then the ciphertext, and `open` cuts at the same offsets: five ASCII letters give 33
 * bytes.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { Failure } from '../../app/lib/contracts/failure.js';
import type { Vault } from '../../app/shell/shell.js';

/** Secure storage for machines without a keyring, in tests only. */
export function testVault(key = randomBytes(32)) {
  const vault = {
    unlocked: true,
    /** As after the system's keyring was made anew: what was sealed opens no more. */
    loseKey: () => void (key = randomBytes(32)),
    // Only this answer heeds `unlocked`; seal and open don't look at it.
    available: async (): Promise<boolean> => vault.unlocked,
    async seal(text) {
      // GCM must not use a nonce twice under one key.
      const nonce = randomBytes(12);
      const cipher = createCipheriv('aes-256-gcm', key, nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    async open(sealed) {
      const bytes = Buffer.from(sealed);
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12), { authTagLength: 16 });
      try {
        decipher.setAuthTag(bytes.subarray(12, 28));
        // `final` checks the tag and throws after loseKey or a changed byte, before any text is
        // returned.
        const text = Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8');
        return { text, sealAgain: false };
      } catch (cause) {
        throw new Failure('vault_value_invalid', { cause });
      }
    },
  } satisfies Vault & Record<string, unknown>;
  return vault;
}
