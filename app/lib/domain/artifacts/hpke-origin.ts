import type { JsonWebKey } from 'node:crypto';
import { Failure } from '../../contracts/failure.js';
import { aes256, open, seal, type HpkeContext } from './hpke.js';

/*
 * The third form of an origin marker: a device-signed claim that only the holder of the named key can read.
 * Its packet: version, length of the key id, key id, the sender's public key, the encrypted claim.
 * Like `origin-markers.ts` it is for an older plugin and the hosted service.
 */

export const HPKE_SUITE = 'X25519-HKDF-SHA256-AES-256-GCM';

interface EncryptionKey {
  suite: string;
  kid: string;
  jwk: JsonWebKey;
}

const prefix = 'tavirn-origin:v3:';
const keyLength = 32;
const shortestCiphertext = 17;
const info = Buffer.from(`Tavirn origin hpke-v1 / ${HPKE_SUITE}`);
const contextOf = (header: Buffer): HpkeContext => ({
  aead: aes256,
  info,
  aad: Buffer.concat([Buffer.from(prefix), header]),
});

export function parseHpkeOrigin(marker: unknown) {
  if (typeof marker !== 'string' || marker.length > 16384 || !marker.startsWith(prefix)) throw invalid();
  const packet = fromBase64url(marker.slice(prefix.length));
  const encAt = 2 + (packet?.[1] ?? 0);
  const ciphertextAt = encAt + keyLength;
  if (packet?.[0] !== 1 || packet.length < ciphertextAt + shortestCiphertext) throw invalid();
  const kid = packet.subarray(2, encAt).toString('latin1');
  if (!isKeyId(kid)) throw invalid();
  return {
    kid,
    header: packet.subarray(0, encAt),
    enc: packet.subarray(encAt, ciphertextAt),
    ciphertext: packet.subarray(ciphertextAt),
  };
}

export function sealHpkeSigned(signed: string, { suite, kid, jwk }: EncryptionKey): string {
  if (suite !== HPKE_SUITE || !isKeyId(kid) || !isX25519(jwk) || jwk.d !== undefined) throw invalid();
  const header = Buffer.concat([Buffer.from([1, kid.length]), Buffer.from(kid)]);
  return orInvalid(() => {
    const { enc, ciphertext } = seal(Buffer.from(signed), jwk, contextOf(header));
    const marker = prefix + Buffer.concat([header, enc, ciphertext]).toString('base64url');
    // It may have come out too long.
    parseHpkeOrigin(marker);
    return marker;
  });
}

/** Gives the signed claim. Whether the signature is true, the caller has to find out. */
export function openHpkeSigned(marker: string, keys: Readonly<Record<string, JsonWebKey>>): string {
  const { kid, header, ...message } = parseHpkeOrigin(marker);
  const key = Object.hasOwn(keys, kid) ? keys[kid] : undefined;
  if (!isX25519(key) || typeof key.d !== 'string') throw invalid();
  return orInvalid(() => new TextDecoder('utf-8', { fatal: true }).decode(open(message, key, contextOf(header))));
}

/** Undefined for anything but the one way in which these bytes can be written. */
export function fromBase64url(text: string): Buffer | undefined {
  const decoded = Buffer.from(text, 'base64url');
  return decoded.toString('base64url') === text ? decoded : undefined;
}

const isKeyId = (value: unknown) => typeof value === 'string' && /^[A-Za-z0-9_-]{1,32}$/.test(value);

const isX25519 = (key: JsonWebKey | undefined): key is JsonWebKey =>
  key?.kty === 'OKP' && key.crv === 'X25519' && fromBase64url(String(key.x))?.length === keyLength;

function orInvalid<Result>(run: () => Result): Result {
  try {
    return run();
  } catch (cause) {
    throw invalid(cause);
  }
}

const invalid = (cause?: unknown) => new Failure('origin_marker_invalid', { cause });
