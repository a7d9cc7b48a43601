/*
 * Checks that renewing a database is all or nothing: a small database is made and closed, then
 * `renew` is kept from finishing its copy.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { renew } from './mending.js';
import { openDomainFile } from './sqlite.js';

test('a new file that can’t be finished leaves the old one in its place', () => {
  const folder = temporaryFolder();
  const file = join(folder, 'remarks.sqlite');
  const contents = {
    prepare: (db: Database) => void db.exec('PRAGMA journal_mode = WAL; CREATE TABLE IF NOT EXISTS remarks (text)'),
    tables: { remarks: 'TRUE' },
  };
  const old = openDomainFile(file);
  contents.prepare(old);
  old.exec(`INSERT INTO remarks VALUES ('Larger')`);
  old.close();

  // Like a full disk, a reader keeps what was committed in the log.
  let reader: Database | undefined;
  const hinder = (db: Database) => {
    // Without this the checkpoint would wait the usual five seconds for the reader, whose view
    // dates from before the commit.
    db.pragma('busy_timeout = 0');
    reader = openDomainFile(`${file}.next`);
    reader.exec('BEGIN; SELECT * FROM remarks');
  };
  expect(() => renew(file, contents, hinder)).toThrow('domain_storage_integrity_failed');
  reader?.close();
  // Neither a ".next" file nor a ".damaged-" one: the old database was never set aside.
  expect(readdirSync(folder)).toEqual(['remarks.sqlite']);
});
