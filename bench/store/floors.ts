/*
 * Provides the floors for the store bench: entering the storage gate, writing an event's rows,
 * reading a store, looking at journal files and checking whole databases. The callers time these
 * beside the application's own work on the same state path. Only the raw writes change data, under
 * a device named floor, and they need a close at the end to remove it.
 */
import { lstatSync, readdirSync } from 'node:fs';
import SQLite, { type Database } from 'better-sqlite3';
import { historyFolder } from '../../app/lib/host/events/journal-files.js';
import { domainFile, withDomainStorage, type Domain } from '../../app/lib/repositories/storage/index.js';
import { lasting } from '../../app/lib/repositories/storage/sqlite.js';
import { partition, sha256 } from '../../test/support/store/journal.js';
import { device } from '../../test/support/store/records.js';

/* The bare work that SQLite and the file system need for a result, without any of our rules. */

export const gateEntry = (statePath: string) => withDomainStorage(statePath, () => undefined);

/** A copy of one stored event under another device, written row by row. Everything goes when it is closed. */
export function rawWrites(statePath: string) {
  const db = new SQLite(domainFile(statePath, 'events'));
  db.exec(`${lasting}; PRAGMA foreign_keys = ON`);
  const clean = () => {
    for (const table of ['events', 'metadata', 'source_progress'])
      db.exec(`DELETE FROM ${table} WHERE device = 'floor'`);
  };
  // Rows that an interrupted run left would collide with the new ones. Of the five event tables
  // only events is named in the cleaning; rows in the others can go only by a cascade, which
  // SQLite performs only with foreign keys on.
  clean();
  // The device must already have an event, and that event a row in each of the tables below;
  // otherwise there is nothing to copy.
  const model = db.prepare<[string], { id: string }>('SELECT id FROM events WHERE device = ? LIMIT 1').get(device)!.id;
  // The order matters twice: inserts follow it, with the event before the rows that carry its id,
  // and the observation below is taken from the third table.
  const tables = ['events', 'event_contents', 'event_changes', 'event_commit_receipts', 'event_target_heads'];
  const rows = tables.map((table) => {
    const columns = db
      .prepare<[string], string>(`SELECT name FROM pragma_table_info(?)`)
      .pluck()
      .all(table)
      .filter((column) => column !== 'device');
    const key = table === 'events' ? 'id' : 'event_id';
    // Raw rows are arrays in the order of the selected columns, so the values fit the places of
    // the insert without names.
    const row = db.prepare(`SELECT ${columns.join()} FROM ${table} WHERE device = ? AND ${key} = ? LIMIT 1`).raw();
    const places = columns.map(() => '?').join();
    return {
      values: row.get(device, model) as unknown[],
      insert: db.prepare(`INSERT INTO ${table} (device, ${columns.join()}) VALUES ('floor', ${places})`),
    };
  });
  const state = db.prepare(`INSERT OR REPLACE INTO metadata VALUES ('floor', 'state', ?)`);
  const progress = db.prepare(`INSERT INTO source_progress VALUES ('floor', ?, '1:2', 'ok')`);
  const observation = String(rows[2]!.values[0]);
  let count = 0;

  return {
    write(): void {
      // Real ids are spread over the whole index.
      const name = sha256(`${++count}`);
      // Each copy needs ids of its own. Buffers become the 32 bytes of the new hash, and strings
      // get the model's event, observation and device replaced wherever they occur, also inside
      // JSON. Numbers and nulls stay.
      const renamed = (value: unknown) => {
        if (Buffer.isBuffer(value)) return Buffer.from(name, 'hex');
        if (typeof value !== 'string') return value;
        return value
          .replaceAll(model, `event:v1:${name}`)
          .replaceAll(observation, `observation:v2:${name}`)
          .replace(`"origin_device_id":"${device}"`, '"origin_device_id":"floor"');
      };
      const texts = rows.map(({ values }) => values.map(renamed));
      // One transaction holds all seven statements, so a write pays for one commit. IMMEDIATE
      // takes the write lock at the start, not at the first insert.
      db.exec('BEGIN IMMEDIATE');
      rows.forEach(({ insert }, index) => insert.run(...texts[index]!));
      state.run(JSON.stringify({ id: 'state', schema_version: 2, revision: count }));
      progress.run(name);
      db.exec('COMMIT');
    },
    close(): void {
      clean();
      db.close();
    },
  };
}

/**
 * Each call opens its own connection, so opening is part of the floor. The result must be complete
 * when run returns, because the database closes right after; an open iterator would not survive.
 */
export function withStore<Result>(statePath: string, domain: Domain, run: (db: Database) => Result): Result {
  const db = new SQLite(domainFile(statePath, domain), { readonly: true });
  try {
    return run(db);
  } finally {
    db.close();
  }
}

/** Looks at as many files as a pass does when nothing has changed. */
export function lookAtJournals(statePath: string): () => void {
  const folder = historyFolder(statePath, partition);
  // The names are listed once, up to 500, so a look costs only one lstat for each.
  const names = readdirSync(folder).slice(0, 500);
  return () => names.forEach((name) => lstatSync(`${folder}/${name}`));
}

/** What SQLite checks itself, and one read of all records. */
export function readEverything(statePath: string): void {
  for (const domain of ['agents', 'events', 'relations']) {
    const db = new SQLite(domainFile(statePath, domain), { readonly: true });
    db.pragma('integrity_check');
    const tables = db.prepare<[], string>(`SELECT name FROM sqlite_schema WHERE type = 'table'`).pluck().all();
    for (const table of tables) {
      // Iterating keeps one row at a time in memory, even for a long history; rows without a
      // payload are read but not parsed.
      for (const row of db.prepare<[], { payload?: string }>(`SELECT * FROM ${table}`).iterate()) {
        if (row.payload) JSON.parse(row.payload);
      }
    }
    db.close();
  }
}
