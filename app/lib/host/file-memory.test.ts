import { execFileSync } from 'node:child_process';
import { existsSync, renameSync, utimesSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import SQLite, { type Database } from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { createFileMemory } from './file-memory.js';

const engine = createRequire(import.meta.url).resolve('better-sqlite3');

test('what is remembered of a database outlives no change, whoever makes it', () => {
  const folder = temporaryFolder();
  const file = join(folder, 'own.sqlite');
  const open = (path = file) => {
    const db = new SQLite(path);
    onTestFinished(() => void db.close());
    return db;
  };
  const write = (db: Database, number: number) => db.exec(`UPDATE t SET number = ${number}`);
  const create = (path: string, number: number) =>
    open(path).exec(`PRAGMA journal_mode = WAL; CREATE TABLE t (number); INSERT INTO t VALUES (${number})`);

  let reader = create(file, 0);
  const writer = open();
  const remembered = createFileMemory<number>();
  let reads = 0;
  const look = () =>
    remembered([file], 'number', () => {
      reads++;
      return reader.prepare<[], number>('SELECT number FROM t').pluck().get()!;
    });

  const changes: [number, () => unknown][] = [
    [1, () => write(writer, 1)],
    [1, () => writer.pragma('wal_checkpoint(RESTART)')],
    // The log begins anew: it doesn't grow.
    [2, () => write(writer, 2)],
    [
      3,
      () => execFileSync(process.execPath, ['-e', `require('${engine}')('${file}').exec('UPDATE t SET number = 3')`]),
    ],
    [
      4,
      () => {
        for (const db of [writer, reader]) db.close();
        create(join(folder, 'other.sqlite'), 4).close();
        renameSync(join(folder, 'other.sqlite'), file);
        reader = open();
      },
    ],
  ];
  for (const [number, change] of changes) {
    // As if nobody had written for a minute.
    const then = Date.now() / 1000 - 60;
    for (const path of [file, `${file}-wal`]) if (existsSync(path)) utimesSync(path, then, then);
    look();
    reads = 0;
    look();
    expect(reads).toBe(0);
    change();
    expect(look()).toBe(number);
  }
  // The clock may not tell these apart.
  for (const number of [5, 6, 7]) {
    write(reader, number);
    expect(look()).toBe(number);
  }
});
