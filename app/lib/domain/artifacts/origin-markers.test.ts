/*
 * Checks the sealing against a published example, then sealed claims, and last how markers are
 * parsed, written and found in text. One key pair, one sealed marker and two markers of the second
 * version are made once and shared by the tests, which only read them. Altered markers are built
 * from copies, so the order of the tests doesn't matter.
 */
import { createPrivateKey, generateKeyPairSync } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { HPKE_SUITE, openHpkeSigned, parseHpkeOrigin, sealHpkeSigned } from './hpke-origin.js';
import { aes128, open, seal } from './hpke.js';
import {
  extractOriginMarkers,
  formatOriginMarker,
  originMarkers,
  parseOriginMarker,
  verifyOriginMarker,
} from './origin-markers.js';

const hex = (text: string) => Buffer.from(text, 'hex');
const jwk = (x: string, d: string) => ({
  kty: 'OKP',
  crv: 'X25519',
  x: hex(x).toString('base64url'),
  d: hex(d).toString('base64url'),
});

test('messages are sealed as RFC 9180 has it in appendix A.1.1', () => {
  const enc = '37fda3567bdbd628e88668c3c8d7e97d1d1253b6d4ea6d44c150f741f1bf4431';
  const sender = jwk(enc, '52c4a758a802cd8b936eceea314432798d5baf2d7e9235dc084ab1b9cfa2f736');
  const recipient = jwk(
    '3948cfe0ad1ddb695d780e59077195da6c56506b027329794ab02bca80815c4d',
    '4612c550263fc8ad58375df3f557aac531d26850903e55a9f23f21d8534e8ac8',
  );
  const context = { aead: aes128, info: Buffer.from('Ode on a Grecian Urn'), aad: Buffer.from('Count-0') };
  const message = Buffer.from('Beauty is truth, truth beauty');
  const ephemeral = createPrivateKey({ key: sender, format: 'jwk' });
  // With the sender's key given instead of a random one, the result is fixed. The message has 29
  // bytes, so with the 16-byte tag the ciphertext is 45 bytes, or 90 hex digits.
  const sealed = seal(message, recipient, context, ephemeral);
  expect(sealed.enc.toString('hex')).toBe(enc);
  expect(sealed.ciphertext.toString('hex')).toBe(
    'f938558b5d72f1a23810b4be2ab4f84331acc02fc97babc53a52ae8218a355a96d8770ac83d07bea87e13c512a',
  );
  expect(open(sealed, recipient, context)).toEqual(message);
});

const keys = generateKeyPairSync('x25519');
const publicKey = { suite: HPKE_SUITE, kid: 'key-1', jwk: keys.publicKey.export({ format: 'jwk' }) };
const privateKeys = { 'key-1': keys.privateKey.export({ format: 'jwk' }) };
/**
 * The text goes beyond Latin-1, so opening it unchanged also shows that such characters survive.
 */
const sealed = sealHpkeSigned('claims.signature 你好', publicKey);
const token = 'aa.bb.cc.dd.e-';
const older = `tavirn-origin:v2:${token}`;
const wrapped = `tavirn-origin:v2:b64.${Buffer.from(token).toString('base64url')}`;

describe('a sealed claim', () => {
  test('opens as it was, for the holder of the key', () => {
    expect(openHpkeSigned(sealed, privateKeys)).toBe('claims.signature 你好');
    expect(() => openHpkeSigned(sealed, {})).toThrow('origin_marker_invalid');
  });

  test('shows any change', () => {
    const packet = Buffer.from(sealed.slice('tavirn-origin:v3:'.length), 'base64url');
    for (const place of [2, 10, packet.length - 1]) {
      const changed = Buffer.from(packet);
      // Flipping the lowest bit makes sure that the byte differs, whatever it was.
      changed[place]! ^= 1;
      const marker = `tavirn-origin:v3:${changed.toString('base64url')}`;
      // Offering the private key under the id as it now reads makes the failure come from opening,
      // not from a missing key, even if the change hit the id.
      const { kid } = parseHpkeOrigin(marker);
      expect(() => openHpkeSigned(marker, { [kid]: privateKeys['key-1'] })).toThrow('origin_marker_invalid');
    }
  });

  test.each([
    ['another suite', { suite: 'another' }],
    ['a key id with a space', { kid: 'key 1' }],
    ['a private key', { jwk: privateKeys['key-1'] }],
  ])('is not made for %s', (_name, change) => {
    expect(() => sealHpkeSigned('claims', { ...publicKey, ...change })).toThrow('origin_marker_invalid');
  });

  test('is not made longer than a marker may be', () => {
    // 12,300 bytes alone take 16,400 characters in base64url, and parseOriginMarker accepts no
    // more than 16,384.
    expect(() => sealHpkeSigned('a'.repeat(12_300), publicKey)).toThrow('origin_marker_invalid');
  });
});

test('markers have their exact form', () => {
  expect(parseOriginMarker(sealed).version).toBe(3);
  expect([older, wrapped].map((marker) => parseOriginMarker(marker).version)).toEqual([2, 2]);
  // Refused are padding, a sixth part, a letter outside the token's alphabet even when wrapped,
  // version 1, and a version 3 packet that is zeros after its first byte.
  for (const marker of [
    `${sealed}=`,
    `${older}.f`,
    `${wrapped}=`,
    `tavirn-origin:v2:b64.${Buffer.from('aa.bb.cc.dd.é').toString('base64url')}`,
    `tavirn-origin:v1:${'a'.repeat(48)}:${'b'.repeat(64)}`,
    `tavirn-origin:v3:${Buffer.from([1, 0, ...Array<number>(60).fill(0)]).toString('base64url')}`,
  ]) {
    expect(() => parseOriginMarker(marker), marker).toThrow('origin_marker_invalid');
  }
});

test('a body proves one marker', () => {
  const body = (content: string) => ({ provider: 'github', container: 'issue_body', content });
  expect(formatOriginMarker('github', older)).toBe(`<!-- ${older} -->`);
  expect(extractOriginMarkers(body(`Fixes it\n<!--${older}-->`))).toEqual([older]);
  // Found twice, the same marker counts once, so this must not throw.
  verifyOriginMarker(body(`${older} and ${older}`), older);
  // The checks run in the order platform, container, version, then presence and conflict. v23
  // shows that a version is read whole, not by its first digit.
  for (const [carrier, failure] of [
    [body('none'), 'origin_marker_missing'],
    [body(`${older} ${sealed}`), 'origin_conflict'],
    [body(`${older} tavirn-origin:v23:x`), 'unsupported_origin_marker_version'],
    [{ ...body(older), container: 'comment' }, 'unsupported_origin_container'],
    [{ ...body(older), provider: 'gitlab' }, 'unsupported_origin_platform'],
  ] as const) {
    expect(() => verifyOriginMarker(carrier, older), failure).toThrow(failure);
  }
});

test('origin markers are found once each, also in comments', () => {
  const text =
    'tavirn-origin:v3:b-1 <!--tavirn-origin:v2:a.b-->x tavirn-origin:v2:a.b tavirn-origin:v4:c tavirn-origin:v2:';
  // Hyphens may be part of a marker: if the comment's end were not cut off first, the second one
  // would read as a.b--. The repeat, version 4 and the marker with nothing after its colon are
  // left out.
  expect(originMarkers(text)).toEqual(['tavirn-origin:v3:b-1', 'tavirn-origin:v2:a.b']);
  expect(originMarkers('none')).toEqual([]);
  // Exactly 1,048,576 characters are still searched; one more is refused.
  expect(originMarkers(' '.repeat(1024 * 1024))).toEqual([]);
  for (const bad of [undefined, ' '.repeat(1024 * 1024 + 1)])
    expect(() => originMarkers(bad)).toThrow('origin_marker_invalid');
});
