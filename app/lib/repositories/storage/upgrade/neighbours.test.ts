/*
 * Damages real database files in temporary folders on purpose and checks what `mendNeighbours`
 * saves of them. Records go in through the modules that own them, the file is harmed, and after
 * mending the same modules read back what is left. One test works on signals, one on review
 * remarks. Wrong permissions and a renamed column stand for trouble that mending must not take for
 * damage.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { githubComment, hex } from '../../../../../test/support/signals.js';
import { spoilJSON, tearPage } from '../../../../../test/support/store/damage.js';
import { reviewStore, round, target } from '../../../../../test/support/store/reviews.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { captureGithubSignals, readSignalEvent, signalDatabaseFile } from '../../reception/signal-inbox.js';
import * as reviews from '../../sources/reviews/index.js';
import { openDomainFile } from '../sqlite.js';
import { mendNeighbours } from './neighbours.js';

const ids = Array.from({ length: 40 }, (_, index) => index);

test.each<[string, (file: string) => void, number]>([
  ['a wrong byte in one of them', (file) => spoilJSON(file, `{"id":"${hex(7)}"`), 39],
  ['a torn page', (file) => tearPage(file, `{"id":"${hex(20)}"`), 37],
  ['nothing that can be read', (file) => writeFileSync(file, 'x'.repeat(9000)), 0],
  ['no damage', () => {}, 40],
])('with %s the other signals go on, and the damaged file is kept', (_, damage, left) => {
  const folder = temporaryFolder();
  const file = signalDatabaseFile(folder, 'a');
  mkdirSync(dirname(file));
  // At 650 characters each the forty signals spread over several pages, so a torn page costs three
  // of them (37 left) and not all.
  const text = 'Please look. '.repeat(50);
  for (const id of ids) captureGithubSignals(file, [githubComment(id, { text })], () => 'binding');
  damage(file);
  // Taken before mending, so that the file set aside can be compared byte by byte.
  const damaged = readFileSync(file);

  mendNeighbours(join(folder, 'bridge.json.state'));
  expect(ids.filter((id) => readSignalEvent(file, hex(id)))).toHaveLength(left);
  const aside = readdirSync(dirname(file)).filter((name) => name.includes('.damaged-'));
  const kept = aside.map((name) => readFileSync(join(dirname(file), name)).equals(damaged));
  // `[true]` asks for exactly one file set aside, with the damaged bytes unchanged. Without damage
  // there must be none.
  expect(kept).toEqual(left === ids.length ? [] : [true]);
  // The file must also take new signals. Id 50 lies outside 0 to 39, so it can't be a repetition
  // of one already captured.
  expect(captureGithubSignals(file, [githubComment(50)])).toBe(1);
});

test('a remark that can be read no more takes no other with it', () => {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  mkdirSync(join(dirname(statePath), 'data'));
  const context = reviewStore(statePath);
  reviews.saveRound(context, { id: round, requestId: '', target, url: 'https://shop.test/', prefix: '/', title: '' });
  const remarks = ['one', 'two', 'three'].map((feedback) => ({ round, feedback, revision: 1 }));
  reviews.saveRemarks(context, remarks);
  const file = reviews.reviewFile(context);
  spoilJSON(file, `{"round":"${round}","feedback":"two"`);
  // One spoiled remark makes the whole list fail, not just its own entry.
  expect(() => reviews.openJobs(context)).toThrow('JSON');

  // With this mode the first mending changes nothing for the reader, and the error is about
  // permissions. Only after the mode is 0o600 again does the second one drop the spoiled remark.
  chmodSync(file, 0o644);
  mendNeighbours(statePath);
  expect(() => reviews.openJobs(context)).toThrow('review_storage_permissions');
  chmodSync(file, 0o600);
  mendNeighbours(statePath);
  expect(reviews.openJobs(context).map(({ remark }) => remark.feedback)).toEqual(['one', 'three']);
});

test('what may be a fault of ours sets nothing aside, and keeps nobody out', () => {
  const folder = temporaryFolder();
  const file = signalDatabaseFile(folder, 'a');
  mkdirSync(dirname(file));
  captureGithubSignals(file, [githubComment(1)]);
  const db = openDomainFile(file);
  // The file stays sound, but queries for `payload` now fail, as they would if code and layout
  // disagreed.
  db.exec('ALTER TABLE signal RENAME COLUMN payload TO content');
  db.close();
  mendNeighbours(join(folder, 'bridge.json.state'));
  // The exact listing shows that no `.damaged-` file came to be.
  expect(readdirSync(dirname(file))).toEqual(['signals-a.sqlite']);
});
