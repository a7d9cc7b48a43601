import { createPublicKey, verify } from 'node:crypto';
import { expect, test } from 'vitest';
import { createDeviceIdentity, originMarkers, signDevice } from './device-proof.js';

test('a proof is signed over its encoded claims and keeps their order', () => {
  const { publicKey, privateKey } = createDeviceIdentity();
  const [content, signature, ...more] = signDevice({ purpose: 'bind', device: 'é', time: 1 }, privateKey).split('.');
  expect(more).toEqual([]);
  expect(Buffer.from(content!, 'base64url').toString()).toBe('{"purpose":"bind","device":"é","time":1}');
  const key = createPublicKey({ key: publicKey, format: 'jwk' });
  expect(verify(null, Buffer.from(content!), key, Buffer.from(signature!, 'base64url'))).toBe(true);
});

test('origin markers are found once each, also in comments', () => {
  const text =
    'tavirn-origin:v3:b-1 <!--tavirn-origin:v2:a.b-->x tavirn-origin:v2:a.b tavirn-origin:v4:c tavirn-origin:v2:';
  expect(originMarkers(text)).toEqual(['tavirn-origin:v3:b-1', 'tavirn-origin:v2:a.b']);
  expect(originMarkers('none')).toEqual([]);
  expect(originMarkers(' '.repeat(1024 * 1024))).toEqual([]);
  for (const bad of [undefined, ' '.repeat(1024 * 1024 + 1)])
    expect(() => originMarkers(bad)).toThrow('origin_marker_invalid');
});
