/*
 * Runs the storage as a whole on real files in temporary folders: records and transactions, the
 * checks at each entry and the deeper ones at start-up, migration from the first version, and the
 * clearing of history. Most tests fill a store, change a file directly or interrupt some work, and
 * then enter again through the exported functions. What counts is both the failure's code and what
 * the files hold afterwards. Every test makes its own folder, so none depends on another.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import SQLite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { tearPage } from '../../../../test/support/store/damage.js';
import { contentOf, fillStore, writeFirstVersion } from '../../../../test/support/store/history.js';
import {
  agentRecord,
  conversationRecord,
  device,
  eventId,
  eventRecord,
} from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { Failure } from '../../contracts/failure.js';
import { readJob } from './coordination.js';
import {
  advance,
  clearStoredHistory,
  finishAccountClearings,
  finishClearings,
  unfinishedClearings,
  domainDB,
  domainFile,
  eventIsHidden,
  get,
  meta,
  migrateAccountDomains,
  migrateDomains,
  openDomainFile,
  put,
  readDomain,
  transaction,
  withDomainStorage,
  type Domain,
} from './index.js';
import { backupsFolder, copyDatabase } from './upgrade/backups.js';

/**
 * Only a path: the files come into being when something first opens them.
 */
const newStore = () => join(temporaryFolder(), 'bridge.json.state');

function filledStore(): string {
  const statePath = newStore();
  fillStore(statePath, ['one', 'two']);
  return statePath;
}

/**
 * Goes past the gate, so nothing is checked on the way. openDomainFile switches foreign keys on;
 * they are switched off here so that a row can vanish while others still refer to it. SQL that
 * needs them switches them on again itself.
 */
function tamper(statePath: string, name: string, sql: string): void {
  const db = openDomainFile(domainFile(statePath, name));
  db.pragma('foreign_keys = OFF');
  db.exec(sql);
  db.close();
}

test('a record is written only when it changed, and counts its revisions', () => {
  const statePath = newStore();
  domainDB(statePath, 'agents', (db) => {
    expect(put(db, 'agents', device, agentRecord())).toBe(true);
    // What was read is put back unchanged, so nothing is written and the revision stays.
    expect(put(db, 'agents', device, get(db, 'agents', device, agentRecord().id)!)).toBe(false);
    // The revision that the caller brings along doesn't count: this is the second real change, so
    // 2 is stored, not 9 or 10.
    expect(put(db, 'agents', device, { ...agentRecord(), issue: 'x', record_revision: 9 })).toBe(true);
    expect(get(db, 'agents', device, agentRecord().id)).toMatchObject({ record_revision: 2, issue: 'x' });
    // Writing records leaves the device's own revision alone; only `advance` moves it, here twice
    // from 0 to 2. The second call brings no changes and must keep the warnings of the first.
    expect(meta(db, device).revision).toBe(0);
    advance(db, device, { warnings: ['w'] });
    advance(db, device);
    expect(meta(db, device)).toMatchObject({ revision: 2, warnings: ['w'] });
    expect(() => put(db, 'events', device, eventRecord('x'))).toThrow('domain_invalid_table');
    expect(() => put(db, 'agents', '', agentRecord())).toThrow('domain_invalid_table');
  });
  // The same file and the same record, but a connection that didn't come from domainDB: `put`
  // refuses it.
  const foreign = openDomainFile(domainFile(statePath, 'agents'));
  expect(() => put(foreign, 'agents', device, agentRecord())).toThrow('domain_invalid_table');
  foreign.close();
});

test('entries nest under any spelling of the path, and a failed transaction leaves nothing', () => {
  const statePath = newStore();
  withDomainStorage(statePath, (outer) => {
    // Put together by hand, because `join` would already take out the dots. The gate resolves both
    // spellings to one key.
    const spelled = `${dirname(statePath)}/./data/../bridge.json.state`;
    // The very same context comes back, and no progress is reported: a nested entry neither takes
    // the lock nor checks the stores again.
    withDomainStorage(spelled, (inner) => expect(inner).toBe(outer), { onProgress: () => expect.unreachable() });
    const failing = () =>
      domainDB(spelled, 'agents', (db) =>
        transaction(db, () => {
          put(db, 'agents', device, agentRecord());
          throw new Error('stop');
        }),
      );
    // The error is caught while the outer entry is still open, so it is the transaction that has
    // to undo the record, not the closing of the gate.
    expect(failing).toThrow('stop');
  });
  expect(readDomain(statePath, 'agents', 'agents', device)).toEqual([]);
  expect(() => domainDB(statePath, 'others' as Domain, () => 0)).toThrow('invalid_data_domain');
});

// The inner transaction is a savepoint. Rolling back to it removes 2, while 1 was written before
// it and 3 comes after it; both are committed with the outer one.
test('as a part of another transaction, a failed one takes back only itself', () => {
  const db = openDomainFile(newStore());
  db.exec('CREATE TABLE t (value)');
  const add = (value: number) => db.prepare('INSERT INTO t VALUES (?)').run(value);
  transaction(db, () => {
    add(1);
    const failing = () =>
      transaction(db, () => {
        add(2);
        throw new Error('stop');
      });
    expect(failing).toThrow('stop');
    add(3);
  });
  expect(db.prepare('SELECT value FROM t').pluck().all()).toEqual([1, 3]);
  db.close();
});

test('work that goes on after its storage closed is refused, and nothing of it is kept', async () => {
  const statePath = newStore();
  let late: unknown;
  const work = () =>
    domainDB(statePath, 'agents', (db) =>
      transaction(db, async () => {
        // Runs before the promise is returned, so the transaction has already begun to write when
        // the promise is refused. The rollback must take this record back.
        put(db, 'agents', device, agentRecord());
        await Promise.resolve();
        try {
          put(db, 'conversations', device, conversationRecord());
        } catch (error) {
          // Kept in a variable, because nobody sees the rejection otherwise: `finished` swallows
          // it after refusing the promise.
          late = error;
          throw error;
        }
      }),
    );
  expect(work).toThrow('domain_storage_async_callback');
  // By the next turn of the event loop the abandoned callback has run to its end. Its second `put`
  // meets a closed connection, for which better-sqlite3 throws a TypeError.
  await new Promise((turn) => setImmediate(turn));
  expect(late).toBeInstanceOf(TypeError);
  expect(readDomain(statePath, 'agents', 'agents', device)).toEqual([]);
});

test('only regular files of this user are opened', () => {
  const statePath = filledStore();
  const file = domainFile(statePath, 'events');
  // Too wide a mode is no failure: opening the file narrows it to 0600.
  chmodSync(file, 0o644);
  migrateDomains(statePath);
  expect(statSync(file).mode & 0o777).toBe(0o600);

  const linked = newStore();
  mkdirSync(join(dirname(linked), 'data'));
  // The link leads to a sound file of this user and is refused all the same, since the check looks
  // at the link itself and doesn't follow it.
  symlinkSync(file, domainFile(linked, 'events'));
  expect(() => migrateDomains(linked)).toThrow('domain_storage_invalid');
});

// Each row gives a name, the file to alter, the SQL that does it and the code expected. These are
// all things an entry can tell from versions, layout, ledger and identity, without reading the
// records.
test.each<[string, string, string, string]>([
  ['a newer events file', 'events', 'PRAGMA user_version = 7', 'domain_storage_upgrade_required'],
  ['a newer coordination file', 'coordination', 'PRAGMA user_version = 2', 'domain_storage_upgrade_required'],
  ['tables without a version', 'agents', 'PRAGMA user_version = 0', 'domain_storage_layout_mismatch'],
  ['an index of someone else', 'agents', 'CREATE INDEX mine ON agents (id)', 'domain_storage_layout_mismatch'],
  ['a lost trigger', 'events', 'DROP TRIGGER index_event_update', 'domain_storage_layout_mismatch'],
  [
    'a lost ledger row',
    'events',
    'DELETE FROM migration_ledger WHERE to_version = 4',
    'domain_storage_checksum_mismatch',
  ],
  ['another checksum', 'relations', `UPDATE migration_ledger SET checksum = 'x'`, 'domain_storage_checksum_mismatch'],
  ['a file of another account', 'agents', `UPDATE domain_identity SET namespace_id = 'x'`, 'domain_scope_mismatch'],
])('%s stops every entry before its work, and stays as it is', (_name, file, sql, code) => {
  const statePath = filledStore();
  tamper(statePath, file, sql);
  // Taken after the tampering, so that the comparison shows only what the refused entry did.
  const before = contentOf(statePath);
  // Should the work be reached, `unreachable` throws with another message, and the expected code
  // is missed.
  expect(() => withDomainStorage(statePath, () => expect.unreachable())).toThrow(code);
  expect(contentOf(statePath)).toEqual(before);
});

// Here the layout stays right and only the contents are wrong. Finding that takes a reading of all
// records and references, which is left to start-up. A record's failure also names its table and
// the field within it.
test.each<[string, string, string, string]>([
  ['a missing conversation', 'agents', 'DELETE FROM conversations', 'domain_reference_missing'],
  [
    'a missing event',
    'events',
    `PRAGMA foreign_keys = ON; DELETE FROM events WHERE id = '${eventId('two')}'`,
    'domain_reference_missing',
  ],
  [
    'a missing observation',
    'relations',
    `UPDATE timeline_entries SET payload = json_set(payload, '$.observation_id', 'gone') WHERE event_id IS NOT NULL`,
    'domain_reference_missing',
  ],
  ['a missing agent', 'agents', 'DELETE FROM agents', 'domain_storage_integrity_failed'],
  [
    'a wrong record',
    'events',
    `UPDATE events SET payload = json_set(payload, '$.targets[0].status', 'lost')`,
    'domain_invalid_record:events.targets[0].status',
  ],
])('%s is found at start-up, not by ordinary entries', (_name, file, sql, code) => {
  const statePath = filledStore();
  tamper(statePath, file, sql);
  // The entry doesn't ask for `verify`, so it gets in despite the damage.
  expect(withDomainStorage(statePath, () => 'entered')).toBe('entered');
  expect(() => migrateDomains(statePath)).toThrow(code);
});

test('an interrupted migration stops at a backup that changed, without touching a store', () => {
  const statePath = newStore();
  writeFirstVersion(statePath, ['one']);
  // The first report of progress already ends the migration. The job shows that the backups were
  // complete by then and keeps the error's message as its code.
  const interrupt = () => {
    throw new Error('interrupted');
  };
  expect(() => withDomainStorage(statePath, () => 0, { onProgress: interrupt })).toThrow('interrupted');
  const control = openDomainFile(domainFile(statePath, 'coordination'));
  const job = readJob<any>(control, 'migrate-v2');
  control.close();
  expect(job).toMatchObject({ phase: 'backed_up', error_code: 'interrupted' });

  // As latin1 every byte becomes one character, so equal strings mean equal files.
  const stores = () =>
    ['agents', 'events', 'relations'].map((name) => readFileSync(domainFile(statePath, name), 'latin1'));
  const backup: string = job.backup_manifest[1].file;
  const bytes = readFileSync(backup);
  const before = stores();
  // A single byte more at the end is enough for the backup to be refused.
  writeFileSync(backup, Buffer.concat([bytes, Buffer.from('x')]));
  expect(() => migrateDomains(statePath)).toThrow('domain_backup_invalid');
  expect(stores()).toEqual(before);

  // With the old bytes back, the interrupted migration goes through.
  writeFileSync(backup, bytes);
  migrateDomains(statePath);
  expect(readDomain(statePath, 'events', 'event_observations', device)).toMatchObject([
    { id: 'observation:v1:one', event: { created_at: 1000, received_at: 2500, observed_at: 3000 } },
  ]);
});

test('backups that fail leave nothing behind: each further try would take as much room again', () => {
  const statePath = newStore();
  writeFirstVersion(statePath, ['one']);
  tearPage(domainFile(statePath, 'events'), '{"id":"observation:v1:one"');
  expect(() => migrateDomains(statePath)).toThrow('malformed');
  // The folder itself must exist, or reading it would throw; only the copies are gone.
  expect(readdirSync(backupsFolder(statePath))).toEqual([]);

  const db = new SQLite(':memory:');
  const copy = join(dirname(statePath), 'copy.sqlite');
  // Within a transaction nothing can be copied.
  db.exec('BEGIN');
  expect(() => copyDatabase(db, copy)).toThrow('transaction');
  db.close();
  expect(existsSync(copy)).toBe(false);
});

test('a first-version record that cannot be converted keeps its file', () => {
  const statePath = newStore();
  writeFirstVersion(statePath, ['one']);
  tamper(statePath, 'events', `UPDATE events SET payload = json_set(payload, '$.created_at', 1.00001)`);
  expect(() => migrateDomains(statePath)).toThrow('domain_invalid_record:events.created_at');
  const events = openDomainFile(domainFile(statePath, 'events'));
  // Still the first version with its one event: the conversion was given up as a whole.
  expect(events.pragma('user_version', { simple: true })).toBe(1);
  expect(events.prepare('SELECT count(*) FROM events').pluck().get()).toBe(1);
  events.close();
});

test('clearing hides the events of one device and keeps everything else', async () => {
  const statePath = filledStore();
  // The same event under a second device. Clearing goes by device and event together, so this one
  // must survive and not count as hidden.
  domainDB(statePath, 'events', (db) => put(db, 'events', 'device-2', eventRecord('one')));
  // Not awaited yet, so that the next read falls between the start of the clearing and its first
  // deletions.
  const cleared = clearStoredHistory(statePath, device);
  // It goes on in slices; nobody else who enters meanwhile has to finish it.
  expect(readDomain(statePath, 'events', 'events', device)).toHaveLength(2);
  await cleared;
  expect(readDomain(statePath, 'events', 'events', device)).toEqual([]);
  expect(readDomain(statePath, 'events', 'events', 'device-2')).toHaveLength(1);
  expect(readDomain(statePath, 'relations', 'timeline_entries', device)).toMatchObject([{ kind: 'association' }]);
  expect(eventIsHidden(statePath, device, eventId('one'))).toBe(true);
  expect(eventIsHidden(statePath, 'device-2', eventId('one'))).toBe(false);
  expect(domainDB(statePath, 'relations', (db) => meta(db, device).revision)).toBeGreaterThan(1);
});

test('a clearing that fails says why, holds up no reader, and is finished later', async () => {
  const statePath = filledStore();
  const other = openDomainFile(domainFile(statePath, 'events'));
  // Takes the write lock of the events file alone. The gate stays free, so others can still enter
  // and read.
  other.exec('BEGIN IMMEDIATE');
  // The pattern covers the whole message: SQLite's reason arrives as it is, with nothing around
  // it.
  await expect(clearStoredHistory(statePath, device)).rejects.toThrow(/^database is locked$/);
  other.close();
  expect(readDomain(statePath, 'events', 'events', device)).toHaveLength(2);
  // The failed clearing was left on record, so it can be taken up again without naming the device.
  await finishClearings(statePath);
  expect(readDomain(statePath, 'events', 'events', device)).toEqual([]);
  expect(unfinishedClearings(statePath)).toEqual([]);
});

test('what is stored after a clearing stays, although somebody else was about to finish it', async () => {
  const statePath = filledStore();
  let finishing: Promise<void> | undefined;
  await clearStoredHistory(statePath, device, {
    onProgress({ phase }) {
      // A second worker sets out to finish the job while the first is still at it. It is awaited
      // only after the new event is stored, so a deletion that came late would take that event
      // along.
      if (phase === 'events_cleared') finishing = finishClearings(statePath);
    },
  });
  domainDB(statePath, 'events', (db) => put(db, 'events', device, eventRecord('later')));
  await finishing;
  expect(readDomain(statePath, 'events', 'events', device)).toHaveLength(1);
});

test('while one account is cleared, another one needn’t wait', async () => {
  const phases: string[] = [];
  const onProgress = ({ phase }: { phase: string }) => void phases.push(phase);
  await Promise.all([filledStore(), filledStore()].map((path) => clearStoredHistory(path, device, { onProgress })));
  // Both accounts report their first phase before either reports another. If one had to wait, the
  // second entry would be a later phase of the other.
  expect(phases.slice(0, 2)).toEqual(['planned', 'planned']);
});

test('every account with stores is checked, nothing else below "spaces"', async () => {
  const root = temporaryFolder();
  const failures: [string, unknown][] = [];
  const check = () => migrateAccountDomains(root, (...failure) => failures.push(failure));
  // There is no "spaces" folder yet, which must not count as a failure.
  check();
  const account = (name: string) => join(root, 'spaces', name, 'bridge.json.state');
  const [broken, foreign, empty, sound] = ['a', 'A', 'b', 'd'].map((letter) => letter.repeat(64)) as [
    string,
    string,
    string,
    string,
  ];
  // A folder where the database file belongs makes opening fail. Both accounts have it, but the
  // name in capitals isn't taken for an account, so only the other is reported.
  for (const name of [broken, foreign])
    mkdirSync(join(root, 'spaces', name, 'data', 'agents.sqlite'), { recursive: true });
  mkdirSync(join(root, 'spaces', empty));
  writeFileSync(join(root, 'spaces', 'c'.repeat(64)), '');
  mkdirSync(join(root, 'spaces', sound, 'data'), { recursive: true });
  check();
  expect(failures).toEqual([[account(broken), new Failure('domain_storage_invalid')]]);
  // An account without a data folder is passed over, and none is made for it.
  expect(() => statSync(join(root, 'spaces', empty, 'data'))).toThrow('ENOENT');
  // An empty data folder is enough to be an account with stores: the missing files are created,
  // and the broken account doesn't prevent that.
  expect(existsSync(domainFile(account(sound), 'relations'))).toBe(true);
  // The failures are handed on by state path; with the broken account among them this must still
  // end without an error.
  await finishAccountClearings(root, new Map(failures));
});
