/*
 * Seals a single message to an X25519 public key and opens it with the matching private key. Both
 * directions take the same path: a Diffie-Hellman result goes through sharedSecret and then
 * messageKeys, which yields the AES-GCM key and nonce. Both sides must pass an equal context,
 * since info enters the key derivation and aad the authentication tag. No state is kept between
 * calls.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  type JsonWebKey,
  type KeyObject,
} from 'node:crypto';

/*
 * Hybrid public key encryption (RFC 9180) of single messages in base mode,
 * with DHKEM(X25519, HKDF-SHA256) and HKDF-SHA256. Only origin markers need it.
 */

interface Aead {
  id: number;
  cipher: 'aes-128-gcm' | 'aes-256-gcm';
  keyLength: number;
}

export const aes128: Aead = { id: 1, cipher: 'aes-128-gcm', keyLength: 16 };
export const aes256: Aead = { id: 2, cipher: 'aes-256-gcm', keyLength: 32 };

export interface HpkeContext {
  aead: Aead;
  info: Uint8Array;
  /** Authenticated, but not hidden. */
  aad: Uint8Array;
}

interface SealedMessage {
  /** The sender's public key, made for this message alone. */
  enc: Buffer;
  ciphertext: Buffer;
}

const kem = 0x0020;
const kdf = 0x0001;
const nonceLength = 12;
const tagLength = 16;

const bytes = (text: string) => Buffer.from(text, 'latin1');

function number(value: number): Buffer {
  const encoded = Buffer.alloc(2);
  encoded.writeUInt16BE(value);
  return encoded;
}

/** The key derivation for one suite. No result here is longer than one hash. */
function derivation(...suite: Buffer[]) {
  // The suite's bytes are part of the label, so equal names and values still give different
  // results for different suites.
  const label = (name: string, value: Uint8Array) => [bytes('HPKE-v1'), ...suite, bytes(name), value];
  const hmac = (key: Uint8Array, parts: Uint8Array[]) =>
    createHmac('sha256', key).update(Buffer.concat(parts)).digest();
  return {
    extract: (salt: Uint8Array, name: string, input: Uint8Array) => hmac(salt, label(name, input)),
    // One block of HKDF-Expand: the length in two bytes comes first, the block counter 1 last. The
    // hash gives 32 bytes, so a length must not exceed 32.
    expand: (secret: Uint8Array, name: string, info: Uint8Array, length: number) =>
      hmac(secret, [number(length), ...label(name, info), Buffer.from([1])]).subarray(0, length),
  };
}

const none = Buffer.alloc(0);

function sharedSecret(keys: { privateKey: KeyObject; publicKey: KeyObject }, enc: Buffer, recipient: Buffer): Buffer {
  const { extract, expand } = derivation(bytes('KEM'), number(kem));
  const secret = extract(none, 'eae_prk', diffieHellman(keys));
  return expand(secret, 'shared_secret', Buffer.concat([enc, recipient]), 32);
}

/**
 * Base mode is the byte 0, with empty inputs where a pre-shared key would go. The nonce is used as
 * derived, without a message counter, so a shared secret may serve one message only.
 */
function messageKeys(shared: Buffer, { aead, info }: HpkeContext) {
  const { extract, expand } = derivation(bytes('HPKE'), number(kem), number(kdf), number(aead.id));
  const base = Buffer.from([0]);
  const schedule = Buffer.concat([base, extract(none, 'psk_id_hash', none), extract(none, 'info_hash', info)]);
  const secret = extract(shared, 'secret', none);
  return {
    key: expand(secret, 'key', schedule, aead.keyLength),
    nonce: expand(secret, 'base_nonce', schedule, nonceLength),
  };
}

const raw = (key: KeyObject) => Buffer.from(key.export({ format: 'jwk' }).x!, 'base64url');

/**
 * The default ephemeral key is made anew for each call. Given the same one, recipient and context
 * again, the key and nonce repeat too.
 */
export function seal(
  message: Uint8Array,
  recipient: JsonWebKey,
  context: HpkeContext,
  ephemeral = generateKeyPairSync('x25519').privateKey,
): SealedMessage {
  const publicKey = createPublicKey({ key: recipient, format: 'jwk' });
  const enc = raw(createPublicKey(ephemeral));
  const shared = sharedSecret({ privateKey: ephemeral, publicKey }, enc, raw(publicKey));
  const { key, nonce } = messageKeys(shared, context);
  const cipher = createCipheriv(context.aead.cipher, key, nonce).setAAD(context.aad);
  return { enc, ciphertext: Buffer.concat([cipher.update(message), cipher.final(), cipher.getAuthTag()]) };
}

export function open({ enc, ciphertext }: SealedMessage, recipient: JsonWebKey, context: HpkeContext): Buffer {
  const privateKey = createPrivateKey({ key: recipient, format: 'jwk' });
  const publicKey = createPublicKey({
    key: { kty: 'OKP', crv: 'X25519', x: enc.toString('base64url') },
    format: 'jwk',
  });
  // The key's own public part is whatever its record says.
  const shared = sharedSecret({ privateKey, publicKey }, enc, raw(createPublicKey(privateKey)));
  const { key, nonce } = messageKeys(shared, context);
  const end = ciphertext.length - tagLength;
  // A ciphertext shorter than 16 bytes leaves a shorter tag, which setAuthTag refuses because the
  // length is fixed here.
  const decipher = createDecipheriv(context.aead.cipher, key, nonce, { authTagLength: tagLength });
  decipher.setAAD(context.aad).setAuthTag(ciphertext.subarray(end));
  // final throws if the tag doesn't fit, so what update has decrypted until then is not returned.
  return Buffer.concat([decipher.update(ciphertext.subarray(0, end)), decipher.final()]);
}
