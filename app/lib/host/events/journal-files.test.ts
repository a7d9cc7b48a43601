/*
 * Tests on real files how a commit is consumed and how a folder is watched. Folder times are set
 * by hand, because a watch remembers a listing only when the folder's time stamp is more than two
 * seconds away from now. What a watch tells is collected by name, without the ending, and sorted
 * where the order may vary.
 */
import { existsSync, mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { partition, writeCommit, writeJournal } from '../../../../test/support/store/journal.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { createFolderWatch } from './journal-folders.js';
import { consumeFeed, readJournalFile } from './journal-files.js';
import { createPace } from '../pace.js';

test('only the commit that was read is removed', () => {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  const file = writeCommit(statePath, 1, 'read');
  const { info } = readJournalFile(file);
  // The newer commit takes the same name, so only the facts in `info` tell it from the one that
  // was read.
  writeCommit(statePath, 1, 'newer');
  expect(consumeFeed(statePath, partition, file, info)).toBe(false);
  expect(readJournalFile(file).value).toMatchObject({ record: 'newer' });

  const read = readJournalFile(file).info;
  // The file lies outside the folder of this partition, so it stays even though `info` fits.
  expect(consumeFeed(statePath, 'e'.repeat(64), file, read)).toBe(false);
  expect(consumeFeed(statePath, partition, file, read)).toBe(true);
  expect(existsSync(file)).toBe(false);
  // A file that is already gone counts as consumed.
  expect(consumeFeed(statePath, partition, file, read)).toBe(true);
  const other = writeJournal(join(`${statePath}.domain-feed`, partition, 'abc.json'), {});
  // `abc.json` lies in the right folder, but its name isn't that of a commit.
  expect(consumeFeed(statePath, partition, other, readJournalFile(other).info)).toBe(false);
});

test('a watched folder tells what is new, other and gone, also when its listing is remembered', async () => {
  const folder = join(temporaryFolder(), 'notices');
  const watch = createFolderWatch(folder);
  const changes = async () => {
    const told: string[] = [];
    await watch.look(createPace(), (name) => told.push(name));
    return told.toSorted();
  };
  expect(await changes()).toEqual([]);
  mkdirSync(folder);
  for (const name of ['a.json', 'b.json', 'Notes.json']) writeFileSync(join(folder, name), '1');
  // A time stamp long past counts as settled, so the next look trusts the remembered listing.
  const settle = () => utimesSync(folder, 1000, 1000);
  settle();
  expect(await changes()).toEqual(['a', 'b']);
  expect(await changes()).toEqual([]);
  // Writing into a file leaves the folder's time stamp alone. The change is found because each
  // look also checks a share of the known files, here both.
  writeFileSync(join(folder, 'a.json'), '12');
  expect(await changes()).toEqual(['a']);
  // A new and a removed file do move the folder's time stamp, so it is listed again.
  writeFileSync(join(folder, 'c.json'), '1');
  rmSync(join(folder, 'b.json'));
  expect(await changes()).toEqual(['b', 'c']);
  expect(watch.has('b')).toBe(false);
});

test('whoever goes on watching a folder hears only of what is new since', async () => {
  const folder = join(temporaryFolder(), 'notices');
  mkdirSync(folder);
  writeFileSync(join(folder, 'a.json'), '1');
  // Ten seconds ahead is far enough from now to count as settled, and it makes `a.json` older than
  // the folder's last change.
  const old = Date.now() / 1000 + 10;
  utimesSync(folder, old, old);
  const first = createFolderWatch(folder);
  await first.look(createPace(), () => {});
  const next = createFolderWatch(folder, first.position);
  const told: string[] = [];
  const look = () => next.look(createPace(), (name) => told.push(name));
  expect([await look(), next.has('a'), next.has('b')]).toEqual([false, true, false]);
  // The moved stamp forces a listing. `a.json` is new to this watch but older than the position it
  // started from, so it isn't told; true says that files may have gone unnoticed.
  utimesSync(folder, old + 10, old + 10);
  expect(await look()).toBe(true);
  expect(told).toEqual([]);
  // The clock is set back: no time tells what is new.
  const another = createFolderWatch(folder, next.position);
  // This moves the folder's time from 20 seconds ahead back to now, before the position's
  // `changedAt`. The age limit falls to 0, and `a` is told again along with `b`.
  writeFileSync(join(folder, 'b.json'), '1');
  await another.look(createPace(), (name) => told.push(name));
  expect(told.toSorted()).toEqual(['a', 'b']);
});
