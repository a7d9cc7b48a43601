/*
 * Tests writing, rotating, pruning and querying the activity log against real files in a temporary
 * folder. The clock is held, so that ages and the hourly pruning can be set exactly. Several tests
 * write log files directly, because sizes, ages and damaged lines can't be produced through the
 * logger in reasonable time. The last test covers the folder size helper.
 */
import { mkdir, readFile, readdir, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { heldClock } from '../../../test/support/clock.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { createLogger, logLimit, pruneLogs } from './activity-log.js';
import { directoryBytes } from './files.js';
import { queryLogs } from './log-query.js';

const day = 86_400_000;

/**
 * The logger and the queries share one list of secrets, so a test can add to it at any moment and
 * affect both.
 */
function setUp(start = Date.now()) {
  const secrets: string[] = [];
  const root = temporaryFolder();
  const clock = heldClock(start);
  const log = createLogger(
    () => root,
    () => secrets,
    clock.now,
  );
  const file = (end = '') => join(root, 'logs', `activity.ndjson${end}`);
  const query = (query = {}) => queryLogs(root, query, secrets, clock.now());
  return { root, clock, log, file, query, secrets };
}

/**
 * The extra fields come last and may replace the level or the module.
 */
const lineAt = (time: number, rest = {}) =>
  JSON.stringify({ time: new Date(time).toISOString(), level: 'info', module: 'test', message: 'm', ...rest });

test('parallel writes across a rotation leave whole lines in order and no fifth file', async () => {
  const { root, log, file } = setUp();
  // Creates the "logs" folder that the direct writes below need; its line is then overwritten by
  // the filler.
  await log('test', 'first');
  // Leaves just under 20,000 bytes in the quarter of the limit that one file may take. The 300
  // messages alone need 300 × 120 = 36,000 bytes, so the file has to rotate while they are being
  // written.
  const filler = `${'x'.repeat(logLimit / 4 - 20_000)}\n`;
  await writeFile(file(), filler);
  for (const end of ['.1', '.2', '.3']) await writeFile(file(end), `was ${end}`);
  await Promise.all(Array.from({ length: 300 }, (_, number) => log('runtime', '反馈'.repeat(20), { number })));

  expect((await readdir(join(root, 'logs'))).length).toBe(4);
  // Every older file has moved up by one, and what was in ".3" is gone.
  expect([await readFile(file('.2'), 'utf8'), await readFile(file('.3'), 'utf8')]).toEqual(['was .1', 'was .2']);
  const rotated = await readFile(file('.1'), 'utf8');
  expect(Buffer.byteLength(rotated)).toBeLessThanOrEqual(logLimit / 4);
  // The filler is plain ASCII, so its length in characters is also its length in bytes. Behind it
  // the two files must join into unbroken lines, numbered 0 to 299 in the order of the calls.
  const lines = (rotated.slice(filler.length) + (await readFile(file(), 'utf8'))).trimEnd().split('\n');
  const numbers = lines.map((line) => (JSON.parse(line) as { number: number }).number);
  expect(numbers).toEqual(Array.from({ length: 300 }, (_, number) => number));
  expect((await stat(file())).mode & 0o777).toBe(0o600);
});

test('a record says whether something failed, and one that is too long only that it was', async () => {
  const { log, query } = setUp();
  // Exit code 2 makes an error and 0 doesn't; a level that is given wins over the error field.
  await log('bridge', '一', { exit_code: 2 });
  await log('bridge', '二', { exit_code: 0 });
  await log('bridge', '三', { error: 'offline', level: 'info' });
  await log('m'.repeat(100), '四', { error: 'long', detail: '字'.repeat(30_000) });
  const { items } = await query();
  // The newest record comes first, so this reads from the fourth call back to the first.
  expect(items.map(({ level }) => level)).toEqual(['error', 'info', 'info', 'error']);
  // 30,000 characters of three bytes each are too much for one record. Its fields are dropped,
  // while the level worked out from them and the module, cut to 80 characters, remain.
  expect(items[0]).toEqual({
    time: items[1]!.time,
    level: 'error',
    module: 'm'.repeat(80),
    message: '诊断记录过长，已省略内容',
    truncated: true,
  });
});

test('a secret learned after it was written is hidden on reading', async () => {
  const { log, query, secrets } = setUp();
  await log('service', 'refused hush-hush');
  secrets.push('hush-hush');
  expect((await query()).data).toContain('refused [REDACTED]');
});

test('a failed write reaches who waits for it, nobody else, and the next one works', async () => {
  const { root, log, query } = setUp();
  // A plain file where the folder should be makes each write fail.
  await writeFile(join(root, 'logs'), 'in the way');
  // Its failure must not become an unhandled rejection, which would fail the whole test run.
  void log('desktop', 'nobody waits');
  await expect(log('desktop', 'somebody waits')).rejects.toThrow('EEXIST');
  await rm(join(root, 'logs'));
  await log('desktop', 'fine');
  expect((await query()).total).toBe(1);
});

test('writing prunes hourly; clearing removes everything', async () => {
  const { root, clock, log, file, query } = setUp();
  await log('test', 'first');
  const old = lineAt(clock.now() - 8 * day);
  await writeFile(file('.1'), `${old}\nnot json\n`);
  // The clock hasn't moved since the first write, so the eight-day-old line has to survive this
  // one.
  await log('test', 'second');
  expect(await readFile(file('.1'), 'utf8')).toContain(old);
  // One millisecond more than an hour, so the next write prunes. It takes out the old line but
  // keeps the one it can't read.
  await clock.advance(3_600_001);
  await log('test', 'third');
  expect(await readFile(file('.1'), 'utf8')).toBe('not json\n');
  await log.clear();
  // The "logs" folder itself is gone too.
  expect(await readdir(root)).toEqual([]);
  expect(await query()).toMatchObject({ items: [], total: 0, bytes: 0 });
});

test('pruning drops files past their week and the oldest beyond the limit', async () => {
  const { root, file } = setUp();
  const now = Date.now();
  await mkdir(join(root, 'logs'));
  const fresh = lineAt(now);
  await writeFile(file('.1'), `${fresh}\n`);
  // The file's own age decides here: its line is fresh, yet the file was last changed eight days
  // ago.
  await utimes(file('.1'), new Date(), new Date(now - 8 * day));
  await writeFile(file('.2'), `${fresh}\n`);
  // The active file alone is over the limit. That costs the fresh ".2" its place, and the active
  // file keeps only its last line.
  await writeFile(file(), `${'x'.repeat(logLimit)}\n${fresh}\n`);
  await pruneLogs(root, now);
  expect(await readdir(join(root, 'logs'))).toEqual(['activity.ndjson']);
  expect(await readFile(file(), 'utf8')).toBe(`${fresh}\n`);
});

test('queries filter, count and page', async () => {
  const midnight = Date.UTC(2026, 0, 4);
  // The clock stands at noon on 5 January 2026, UTC.
  const { root, clock, file, query } = setUp(midnight + 1.5 * day);
  await mkdir(join(root, 'logs'));
  const lines = Array.from({ length: 31 }, (_, n) => lineAt(midnight + n, { task_id: `task-${n}` }));
  // Two lines on either side of a day's end: the last millisecond of 4 January and the first of
  // the 5th. With the 31 above they make the 33 that count.
  lines.push(lineAt(midnight + day - 1, { level: 'error', module: 'plugin host' }), lineAt(midnight + day));
  // None of these counts: one is past its week, one is broken off, and "null" is valid JSON but no
  // record.
  lines.push(lineAt(clock.now() - 8 * day), 'half a li', 'null');
  await writeFile(file(), lines.join('\n'));

  const first = await query();
  expect([first.total, first.items.length]).toEqual([33, 30]);
  expect(first.bytes).toBe(Buffer.byteLength(first.data));
  // The first page takes 30 of the 33, newest first, from 5 January down to task-3. The three
  // oldest are left for this one.
  expect(await query({ page: 1 })).toMatchObject({
    total: 33,
    items: [{ task_id: 'task-2' }, {}, { task_id: 'task-0' }],
  });
  expect(await query({ page: 2 })).toMatchObject({ total: 33, items: [], pageBytes: 0 });

  // "task-3" also finds task-30 unless the match is exact. The end date includes its whole day: 31
  // tasks and the error make 32.
  for (const [filter, total] of [
    [{ level: 'error' }, 1],
    [{ module: 'plugin' }, 1],
    [{ task: 'task-3' }, 2],
    [{ task: 'task-3', exactTask: true }, 1],
    [{ from: '2026-01-05' }, 1],
    [{ to: '2026-01-04' }, 32],
  ] as const) {
    expect((await query(filter)).total, JSON.stringify(filter)).toBe(total);
  }
  // Pages are whole numbers from 0, and 100,001 is already too high.
  for (const page of [-1, 1.5, 100_001, 'one']) await expect(query({ page })).rejects.toThrow('invalid_log_query');
});

test('the size of a folder counts regular files at any depth', async () => {
  const root = temporaryFolder();
  await mkdir(join(root, 'a/b'), { recursive: true });
  await writeFile(join(root, 'a/b/file'), '12345');
  await writeFile(join(root, 'top'), '字');
  await symlink(join(root, 'top'), join(root, 'link'));
  // Five bytes and a character of three make 8; the link to "top" adds nothing. A folder that
  // doesn't exist has size 0 and is no error.
  expect(await directoryBytes(root)).toBe(8);
  expect(await directoryBytes(join(root, 'missing'))).toBe(0);
});
