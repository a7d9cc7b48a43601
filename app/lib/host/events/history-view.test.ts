/*
 * Builds a history folder in a temporary place, clears it in steps and reads back which names are
 * hidden. The tests also hold that a folder with a link or a view of another form makes clearing
 * fail.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { clearHistoryView, historyViewFile, readHidden } from './history-view.js';

const [a, b, c] = ['a', 'b', 'c'].map((digit) => `${digit.repeat(64)}.json`) as [string, string, string];
const partition = 'd'.repeat(64);
const log = async () => {};

test('clearing hides what was received until then, and stays with what was hidden before', async () => {
  const journal = join(temporaryFolder(), 'bridge.json.state');
  await clearHistoryView(journal, log);
  expect(await readHidden(journal)).toEqual(new Set());

  // The first clearing found no history folder at all and still wrote an empty view.
  mkdirSync(join(`${journal}.history`, partition), { recursive: true });
  const receive = (name: string) => writeFileSync(join(`${journal}.history`, name), '{}');
  receive(b);
  await clearHistoryView(journal, log);
  // `notes.json` and `lock` don't have the 64 hexadecimal digits of a history file, so neither may
  // turn up among the hidden names.
  for (const name of [a, 'notes.json', join(partition, c), join(partition, 'lock')]) receive(name);
  await clearHistoryView(journal, log);
  const hidden = [...(await readHidden(journal))];
  // A set keeps the order of insertion: `b` was hidden by the earlier clearing and so stays before
  // the names found now.
  expect(hidden[0]).toBe(b);
  expect(hidden.toSorted()).toEqual([a, b, `${partition}/${c}`]);

  const before = readFileSync(historyViewFile(journal), 'utf8');
  // The link makes the listing of the partition fail before anything is written, so the view on
  // disk stays as it was, without the new `c`.
  symlinkSync('/tmp', join(`${journal}.history`, partition, 'link'));
  receive(c);
  await expect(clearHistoryView(journal, log)).rejects.toThrow('invalid_history_view');
  expect(readFileSync(historyViewFile(journal), 'utf8')).toBe(before);
});

test.each(['null', '{"version":2,"hidden":[]}', '{"version":1,"hidden":["../x.json"]}', '{"version":1}'])(
  'a view of another form is refused: %s',
  async (text) => {
    // In turn: no object, another version, a name that leads out of the folder, and no list.
    const journal = join(temporaryFolder(), 'bridge.json.state');
    writeFileSync(historyViewFile(journal), text);
    await expect(readHidden(journal)).rejects.toThrow('invalid_history_view');
    await expect(clearHistoryView(journal, log)).rejects.toThrow('invalid_history_view');
  },
);
