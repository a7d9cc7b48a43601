import { expect, it } from 'vitest';
import type { ConnectionsState } from '../../contracts/sources/connections-state.js';
import { codeHostReady, sourceReady } from './connections.js';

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
