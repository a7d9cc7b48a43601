/*
 * Harms the files of a filled store in several ways and checks that `replaceDamagedStores` gets it
 * working again. Each row names the damage, does it, and says how many agents and events must be
 * left from one agent and two events. Migration has to fail before the replacement and pass after
 * it.
 */
import { existsSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { fillStore } from '../../../../../test/support/store/history.js';
import { device, eventId } from '../../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { domainDB, domainFile, eventIsHidden, migrateDomains, readDomain, withDomainStorage } from '../index.js';
import { replaceDamagedStores } from './replacement.js';

/**
 * SQLite files begin with a fixed header, so this text can't be opened as a database.
 */
const garbage = 'x'.repeat(9000);

test.each<[string, (file: (name: string) => string, statePath: string) => void, { agents: number; events: number }]>([
  ['events', (file) => truncateSync(file('events'), 5000), { agents: 1, events: 0 }],
  ['emptied events', (file) => truncateSync(file('events')), { agents: 1, events: 0 }],
  ['agents', (file) => writeFileSync(file('agents'), garbage), { agents: 0, events: 2 }],
  [
    'references',
    (_, statePath) =>
      domainDB(statePath, 'events', (db) => db.exec(`DELETE FROM events WHERE id = '${eventId('one')}'`)),
    { agents: 1, events: 1 },
  ],
  ['coordination', (file) => rmSync(file('coordination')), { agents: 1, events: 2 }],
  [
    'coordination and agents',
    (file) => ['coordination', 'agents'].forEach((name) => writeFileSync(file(name), garbage)),
    { agents: 0, events: 2 },
  ],
  [
    'coordination, which is new since, and events',
    (file) => {
      // With the events unreadable too, only the agents file can still tell the store's name. The
      // coordination is opened again under that name, which is why the agent survives.
      rmSync(file('coordination'));
      writeFileSync(file('events'), garbage);
    },
    { agents: 1, events: 0 },
  ],
  ['locks', (file) => writeFileSync(file('coordination-lock'), garbage), { agents: 1, events: 2 }],
])('damaged %s make room for new ones, and the rest goes on', (what, damage, left) => {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  const file = (name: string) => domainFile(statePath, name);
  fillStore(statePath, ['one', 'two']);
  // This row lives in the coordination database and so tells later whether that file was replaced.
  withDomainStorage(statePath, ({ control }) => control.exec(`INSERT INTO hidden_events VALUES ('${device}', 'x')`));
  damage(file, statePath);
  // Shows that the damage is noticed at all. The failed attempt also runs over the files before
  // they are replaced.
  expect(() => migrateDomains(statePath)).toThrow();

  replaceDamagedStores(statePath);
  migrateDomains(statePath);
  const count = (domain: 'agents' | 'events') => readDomain(statePath, domain, domain, device).length;
  expect({ agents: count('agents'), events: count('events') }).toEqual(left);
  // What was hidden is lost in the three rows whose name starts with `coordination`. The row for
  // the lock file is called `locks`, and there it must remain.
  expect(eventIsHidden(statePath, device, 'x')).toBe(!what.startsWith('coordination'));
  // The relations are set aside in every row, even where nothing was wrong with them, and a new
  // file takes their place.
  expect(readdirSync(dirname(file('events'))).join()).toMatch(/relations\.sqlite\.damaged-\d+/);
  expect(existsSync(file('relations'))).toBe(true);
});
