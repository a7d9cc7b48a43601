/*
 * Signs claims with a fresh key pair and checks the proof against node:crypto directly.
 */
import { createPublicKey, verify } from 'node:crypto';
import { expect, test } from 'vitest';
import { createDeviceIdentity, signDevice } from './device-proof.js';

test('a proof is signed over its encoded claims and keeps their order', () => {
  const { publicKey, privateKey } = createDeviceIdentity();
  const [content, signature, ...more] = signDevice({ purpose: 'bind', device: 'é', time: 1 }, privateKey).split('.');
  expect(more).toEqual([]);
  expect(Buffer.from(content!, 'base64url').toString()).toBe('{"purpose":"bind","device":"é","time":1}');
  const key = createPublicKey({ key: publicKey, format: 'jwk' });
  // The signature covers the base64url characters of the first part, so content goes in without
  // being decoded to JSON.
  expect(verify(null, Buffer.from(content!), key, Buffer.from(signature!, 'base64url'))).toBe(true);
});
