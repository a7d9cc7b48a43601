import { expect, it } from 'vitest';
import type { ConnectionsState } from '../contracts/sources/connections-state.js';
import {
  codeHostReady,
  internalFeatures,
  officialProtocolReady,
  product,
  resolveHelpURL,
  sourceReady,
} from './product.js';

const live = { connected: true, scopes: [{ state: 'live' }] };

it.each<[boolean, ConnectionsState]>([
  [false, {}],
  [true, { connections: { google: { connected: true } } }],
  [true, { connections: { gitee: { status: 'authorized', repositories: [{ enabled: false }, { enabled: true }] } } }],
  [false, { connections: { gitee: { status: 'expired', repositories: [{ enabled: true }] } } }],
  [true, { gitlab_local: { instances: [{ instance: 'git.example', enabled: true }] } }],
  [true, { connections: { notion: { connected: true, status: 'authorized', webhook_ready: true } } }],
  [false, { connections: { notion: { connected: true, status: 'authorized' } } }],
  [true, { repositories: { 7: { id: 7 } } }],
  [false, { repositories: { 7: { id: 7 } }, overrides: { 'id:7': { disabled: true } } }],
  [false, { connections: { figma: live } }],
  [true, { connections: { clickup: live } }],
  [false, { connections: { clickup: { ...live, needs_authorization: true } } }],
  [true, { connections: { linear: { auto_subscribe: true, connected: true } } }],
  [false, { connections: { linear: { auto_subscribe: true } } }],
  [true, { connections: { websub: { scopes: [{ state: 'live' }] } } }],
  [true, { lark_source: { status: 'ready' } }],
])('is %s that feedback can come from %j', (ready, state) => {
  expect(sourceReady(state)).toBe(ready);
});

it('counts a GitLab of the user for GitLab only', () => {
  const state = { gitlab_local: { instances: [{ instance: 'git.example', enabled: true }] } };
  expect([codeHostReady(state, 'gitlab'), codeHostReady(state, 'gitee')]).toEqual([true, false]);
});

it('needs every part of the official protocol in its exact version', () => {
  const protocol = {
    artifactBindingsVersion: 1,
    handoffVersion: 2,
    feedbackVersion: 1,
    onboardingVersion: 1,
    dispatchVersion: 1,
  };
  expect(officialProtocolReady(protocol)).toBe(true);
  for (const field of Object.keys(protocol)) {
    expect(officialProtocolReady({ ...protocol, [field]: 3 })).toBe(false);
  }
});

it('takes help from this computer only while developing', () => {
  const guide = 'http://127.0.0.1:4000/docs/quickstart';
  expect(resolveHelpURL(true, 'http://127.0.0.1:4000')).toBe(guide);
  expect(resolveHelpURL(false, 'http://127.0.0.1:4000')).toBe(product.helpURL);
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
