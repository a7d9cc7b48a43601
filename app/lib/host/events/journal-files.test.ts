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
  writeCommit(statePath, 1, 'newer');
  expect(consumeFeed(statePath, partition, file, info)).toBe(false);
  expect(readJournalFile(file).value).toMatchObject({ record: 'newer' });

  const read = readJournalFile(file).info;
  expect(consumeFeed(statePath, 'e'.repeat(64), file, read)).toBe(false);
  expect(consumeFeed(statePath, partition, file, read)).toBe(true);
  expect(existsSync(file)).toBe(false);
  expect(consumeFeed(statePath, partition, file, read)).toBe(true);
  const other = writeJournal(join(`${statePath}.domain-feed`, partition, 'abc.json'), {});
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
  const settle = () => utimesSync(folder, 1000, 1000);
  settle();
  expect(await changes()).toEqual(['a', 'b']);
  expect(await changes()).toEqual([]);
  writeFileSync(join(folder, 'a.json'), '12');
  expect(await changes()).toEqual(['a']);
  writeFileSync(join(folder, 'c.json'), '1');
  rmSync(join(folder, 'b.json'));
  expect(await changes()).toEqual(['b', 'c']);
  expect(watch.has('b')).toBe(false);
});
