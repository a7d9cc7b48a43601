import { createPublicKey, verify, type JsonWebKey } from 'node:crypto';
import { check } from './http.js';

/** Wide enough for a computer whose clock is some hours off. */
const tolerance = 24 * 60 * 60;

/** The claims of a device's signed text, or a refusal. */
export function verifyProof(proof: unknown, publicKey: JsonWebKey, purpose: string): Record<string, unknown> {
  const [claims = '', signature = '', ...more] = typeof proof === 'string' ? proof.split('.') : [];
  const key = createPublicKey({ key: publicKey, format: 'jwk' });
  const valid = !more.length && claims && verify(null, Buffer.from(claims), key, Buffer.from(signature, 'base64url'));
  check(valid, 'device_proof_invalid', 403);
  const content = readClaims(proof);
  check(content?.purpose === purpose, 'device_proof_invalid', 403);
  return content;
}

/** What a signed text says of itself, before anybody checked it. */
export function readClaims(proof: unknown): Record<string, unknown> | null {
  const [claims = ''] = String(proof).split('.');
  try {
    return JSON.parse(Buffer.from(claims, 'base64url').toString()) as Record<string, unknown> | null;
  } catch {
    return null;
  }
}

export function checkTime(time: unknown, now = Date.now()) {
  const fresh = Number.isSafeInteger(time) && Math.abs((time as number) - now / 1000) < tolerance;
  check(fresh, 'device_proof_expired', 403);
}

export function readPublicKey(value: unknown): JsonWebKey {
  const key = (value ?? {}) as JsonWebKey;
  const sound = key.kty === 'OKP' && key.crv === 'Ed25519' && /^[\w-]{43}$/.test(String(key.x)) && !key.d;
  check(sound, 'invalid_public_key');
  return { kty: 'OKP', crv: 'Ed25519', x: key.x };
}
