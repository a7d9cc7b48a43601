/*
 * Checks the protocol gate, the choice of help address and the switch for internal features as
 * plain functions of their arguments, so no environment or network has to be prepared.
 */
import { expect, it } from 'vitest';
import { internalFeatures, officialProtocolReady, product, resolveHelpURL } from './product.js';

it('needs every part of the official protocol in its exact version', () => {
  const protocol = {
    artifactBindingsVersion: 1,
    handoffVersion: 2,
    feedbackVersion: 1,
    onboardingVersion: 1,
    dispatchVersion: 1,
  };
  expect(officialProtocolReady(protocol)).toBe(true);
  // One field at a time becomes 3, which none of the five comparisons accepts, so a dropped check
  // would show up here.
  for (const field of Object.keys(protocol)) {
    expect(officialProtocolReady({ ...protocol, [field]: 3 })).toBe(false);
  }
});

it('takes help from this computer only while developing', () => {
  const guide = 'http://127.0.0.1:4000/docs/quickstart';
  expect(resolveHelpURL(true, 'http://127.0.0.1:4000')).toBe(guide);
  expect(resolveHelpURL(false, 'http://127.0.0.1:4000')).toBe(product.helpURL);
  // The first two origins don't parse; each of the others breaks one condition: the host, the user
  // name, the path or the protocol.
  for (const origin of [
    '',
    'help',
    'http://evil.test',
    'http://me@localhost',
    'http://localhost/a',
    'ftp://localhost',
  ]) {
    expect(resolveHelpURL(true, origin)).toBe(product.helpURL);
  }
});

it('shows internal features in unpackaged builds that ask for them', () => {
  const environment = { TAVIRN_INTERNAL_CONFIGURATION: '1' };
  expect([
    internalFeatures(false, environment),
    internalFeatures(true, environment),
    internalFeatures(false, {}),
  ]).toEqual([true, false, false]);
});
