/*
 * Checks how a manifest's connections decide what may be used, received, listed and found. Without
 * a connections map, the manifest as a whole stands for each kind its runtime knows; with one,
 * only the entries count. The tests go from plain permission through renaming to adding and
 * removing.
 */
import { expect, test } from 'vitest';
import type { RuntimeManifest } from '../../contracts/profile.js';
import {
  connectionAllows,
  connectionId,
  connectionRows,
  resolveConnection,
  withConnection,
} from './agent-connections.js';

const older: RuntimeManifest = { runtime: 'codex', instanceId: 'one', profile: 'default', enabled: true };
const seen = { hosts: { desktop: 2 } };

test.each<[string, RuntimeManifest, string, boolean, boolean]>([
  ['an older installation', older, 'cli', true, true],
  ['an older installation, switched off', { ...older, enabled: false }, 'cli', false, false],
  ['a kind that the runtime has not', older, 'gateway', false, false],
  ['a name that every object has', { ...older, connections: {} }, 'constructor', false, false],
  ['a connection never added', { ...older, connections: { desktop: { enabled: true } } }, 'cli', false, false],
  ['a new connection', { ...older, connections: { cli: { enabled: true } } }, 'cli', true, false],
  ['a verified one', { ...older, connections: { cli: { enabled: true, verified: true } } }, 'cli', true, true],
  ['a paused one', { ...older, connections: { cli: { enabled: false, verified: true } } }, 'cli', false, false],
  [
    'a removed one',
    { ...older, connections: { cli: { enabled: true, verified: true, removed: true } } },
    'cli',
    false,
    false,
  ],
])('%s', (_name, manifest, kind, mayUse, mayReceive) => {
  expect(connectionAllows(manifest, kind, false)).toBe(mayUse);
  expect(connectionAllows(manifest, kind)).toBe(mayReceive);
});

test('an older installation lists the kinds it was seen on, and keeps receiving when one is renamed', () => {
  expect(connectionRows(older, seen)).toEqual([
    {
      connectionId: 'one:desktop',
      runtime: 'codex',
      kind: 'desktop',
      name: '',
      profile: 'default',
      enabled: true,
      ready: true,
      error: '',
    },
  ]);
  const renamed = withConnection(older, 'desktop', { name: 'Work' });
  // withConnection returns a copy. The new entry keeps the legacy mark, so it is ready though
  // never verified, and the map lists it without any host seen.
  expect(older.connections).toBeUndefined();
  expect(connectionRows(renamed, { hosts: {} })).toMatchObject([{ name: 'Work', enabled: true, ready: true }]);
});

test('a connection is found by its id while its entry exists, and listed until it is removed', () => {
  // A fresh entry starts with verified and legacy false, so it is enabled but not ready.
  const fresh = withConnection(older, 'cli', { binary: '/bin/codex' }, { fresh: true });
  expect(connectionRows(fresh, seen)).toMatchObject([{ kind: 'cli', enabled: true, ready: false }]);

  const removed = withConnection(fresh, 'cli', { enabled: false, removed: true });
  expect(connectionRows(removed, seen)).toEqual([]);
  const runtimes = { one: removed };
  expect(resolveConnection(runtimes, connectionId('one', 'cli'), 'codex')).toEqual({ manifest: removed, kind: 'cli' });
  // In turn: a kind without an entry in the map, the wrong runtime, and no id at all.
  for (const [id, runtime] of [
    ['one:desktop', 'codex'],
    ['one:cli', 'hermes'],
    [undefined, 'codex'],
  ])
    expect(() => resolveConnection(runtimes, id, runtime)).toThrow('runtime_instance_unavailable');
});
