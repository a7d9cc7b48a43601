import { createPrivateKey, createPublicKey, generateKeyPairSync, sign, verify, type JsonWebKey } from 'node:crypto';

export interface DeviceKeys {
  publicKey: JsonWebKey;
  privateKey: JsonWebKey;
}

export function createDeviceIdentity(): DeviceKeys {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  return { publicKey: publicKey.export({ format: 'jwk' }), privateKey: privateKey.export({ format: 'jwk' }) };
}

/** Encoded claims and, behind a dot, the signature over the encoded characters. The claims keep their order. */
export function signDevice(claims: Record<string, unknown>, privateKey: JsonWebKey): string {
  const content = Buffer.from(JSON.stringify(claims)).toString('base64url');
  const key = createPrivateKey({ key: privateKey, format: 'jwk' });
  return `${content}.${sign(null, Buffer.from(content), key).toString('base64url')}`;
}

/** What a device signed, if this is its public key (the `x` of the record) and its signature. */
export function deviceClaims(proof: string | undefined, publicKey: string): Record<string, unknown> | null {
  const [content = '', signature = '', ...more] = (proof ?? '').split('.');
  try {
    const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: publicKey }, format: 'jwk' });
    if (more.length || !verify(null, Buffer.from(content), key, Buffer.from(signature, 'base64url'))) return null;
    return JSON.parse(Buffer.from(content, 'base64url').toString()) as Record<string, unknown> | null;
  } catch {
    return null;
  }
}
