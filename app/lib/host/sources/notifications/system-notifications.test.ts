import { chmodSync, mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import SQLite from 'better-sqlite3';
import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { readMacNotifications } from './mac-notifications.js';
import { readPhoneNotifications } from './phone-notifications.js';
import { notificationFailure, notificationPaths } from './system-notifications.js';

const since2001 = (time: number) => time - 978_307_200;
const start = Math.floor(Date.now() / 1000) - 10_000;
const statusOf = (work: Promise<unknown>) => work.then(() => 'ready', notificationFailure);

let home: string;
beforeEach(() => (home = temporaryFolder()));

describe('of this Mac', () => {
  let file: string;
  let add: (time: number, uuid?: string | Buffer | null, app?: number) => void;

  beforeEach(() => {
    file = notificationPaths(home).mac;
    mkdirSync(dirname(file), { recursive: true });
    const db = new SQLite(file);
    db.pragma('synchronous = OFF');
    db.exec(`CREATE TABLE app (app_id INTEGER PRIMARY KEY, identifier TEXT);
      CREATE TABLE record (rec_id INTEGER PRIMARY KEY, app_id INTEGER, uuid, delivered_date REAL);
      INSERT INTO app VALUES (1, 'com.example.chat'), (2, 'com.example.mail'), (3, 'no bundle')`);
    const insert = db.prepare('INSERT INTO record (app_id, uuid, delivered_date) VALUES (?, ?, ?)');
    let count = 0;
    add = (time, uuid = Buffer.from([count++ % 256, count >> 8]), app = 1) =>
      void insert.run(app, uuid, since2001(time));
  });

  test('each notification comes once, whatever fraction of a second it has', async () => {
    for (let count = 0; count < 600; count++) add(start + Math.floor(count / 2) * 1.000123);
    let cursor = { since: start - 1, rowid: 0 };
    const found: string[] = [];
    for (;;) {
      const { records } = await readMacNotifications(file, cursor);
      if (records.length === 0) break;
      found.push(...records.map(({ id }) => id));
      const { time, rowid } = records.at(-1)!;
      // As it is kept between two reads.
      cursor = JSON.parse(JSON.stringify({ since: time, rowid })) as typeof cursor;
    }
    expect([found.length, new Set(found).size]).toEqual([600, 600]);
  });

  test('what says too little is passed over, however much of it there is', async () => {
    for (let count = 0; count < 300; count++) add(start + count, null);
    add(start + 400, 'x'.repeat(257));
    add(start + 400, 'one', 3);
    add(start + 401, 'one', 2);
    add(Date.now() / 1000 + 3600, 'future');
    const apps = ['com.example.mail'];
    expect((await readMacNotifications(file, { since: start })).records).toMatchObject([{ app: apps[0] }]);
    expect((await readMacNotifications(file, { since: start, apps })).records).toHaveLength(1);
    expect((await readMacNotifications(file, { since: start, apps: [] })).records).toEqual([]);
  });

  test('a store that is missing, moved or of another form says so', async () => {
    const other = join(home, 'other');
    expect(await statusOf(readMacNotifications(other))).toBe('store_missing');
    symlinkSync(file, other);
    expect(await statusOf(readMacNotifications(other))).toBe('unsupported_format');
    new SQLite(file).exec('ALTER TABLE record RENAME COLUMN uuid TO name');
    expect(await statusOf(readMacNotifications(file))).toBe('unsupported_format');
  });
});

describe('of an iPhone', () => {
  let folder: string;
  let converter: string;

  beforeEach(() => {
    folder = notificationPaths(home).iphone;
    mkdirSync(folder, { recursive: true });
    converter = join(home, 'converter');
    writeFileSync(converter, '#!/bin/sh\nexec cat\n', { mode: 0o755 });
  });

  const row = (id: string, time: string) => `<dict>
    <key>AppNotificationIdentifier</key><string>${id}</string>${time}
    <key>EventBehavior</key><dict><key>eventDetails</key>
      <dict><key>bundleIdentifier</key><string>com.example.chat</string></dict></dict></dict>`;
  const date = (time: number) =>
    `<key>AppNotificationCreationDate</key><dict><key>NS.time</key><real>${since2001(time)}</real></dict>`;
  function write(member: string, rows: string[]) {
    const path = join(folder, 'group', member, 'DeliveredNotifications.plist');
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(
      path,
      `<plist version="1.0"><dict><key>$objects</key><array><string>$null</string></array>
      <key>$top</key><dict><key>root</key><array>${rows.join('')}</array></dict></dict></plist>`,
    );
    return path;
  }
  const read = (since = start) => readPhoneNotifications(folder, { since }, converter);

  test('they come with their application and time alone, and a file is converted once', async () => {
    const path = write('one', [row('a', date(start)), row('b', date(start - 1)), row('c', '')]);
    mkdirSync(join(folder, 'group/empty'));
    const { records } = await read();
    expect(records).toEqual([{ id: expect.stringMatching(/^[0-9a-f]{64}$/), app: 'com.example.chat', time: start }]);
    chmodSync(converter, 0o644);
    expect((await read(start - 1)).records).toHaveLength(2);
    utimesSync(path, start, start);
    expect(await statusOf(read())).toBe('unsupported_format');
  });

  test.each([
    [
      'too many members',
      () => Array.from({ length: 65 }, (_, index) => mkdirSync(join(folder, `group/${index}`), { recursive: true })),
    ],
    ['a large file', () => writeFileSync(write('one', []), Buffer.alloc(2_097_153))],
    ['too many notifications', () => write('one', Array<string>(2001).fill('<true/>'))],
  ])('%s are refused', async (_, prepare) => {
    prepare();
    expect(await statusOf(read())).toBe('store_limit');
  });

  test('without a mirrored iPhone there is no store', async () => {
    expect(await statusOf(readPhoneNotifications(join(folder, 'none')))).toBe('store_missing');
  });
});

test.each([
  [Object.assign(new Error('x'), { code: 'EPERM' }), 'permission_required'],
  [new Error('authorization denied'), 'permission_required'],
  [new Error('database is locked'), 'read_failed'],
])('%s means %s', (error, status) => {
  expect(notificationFailure(error)).toBe(status);
});
