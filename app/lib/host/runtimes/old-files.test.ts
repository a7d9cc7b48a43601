import { mkdirSync, readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { removeOldFiles } from './old-files.js';
import { sessionFile } from './protocol/connection.js';
import { writePrivate } from './protocol/private-files.js';

test('what calls, deliveries and conversations leave behind goes when nobody can need it any more', async () => {
  const root = temporaryFolder();
  const place = async (file: string, days: number, content?: object) => {
    if (content) await writePrivate(file, content);
    else mkdirSync(file, { recursive: true });
    const time = Date.now() / 1000 - days * 86_400;
    utimesSync(file, time, time);
  };
  await place(join(root, 'proofs/new'), 0, {});
  await place(join(root, 'proofs/old'), 2, {});
  await place(join(root, 'executions/last-month'), 30);
  await place(join(root, 'executions/last-year'), 300);
  for (let at = 0; at < 102; at++) await place(sessionFile({ root }, `${at}`), 40 + at, { called: at === 101 });
  await place(join(root, 'segments/foreign'), 200);
  await place(join(root, 'segments/first'), 300, { conversation: '1' });
  await place(join(root, 'segments/second'), 300, { conversation: '100' });

  await removeOldFiles({ runtime: 'hermes', root }, Date.now);
  const left = (folder: string) => readdirSync(join(root, folder)).sort();
  const kept = [['new'], ['last-month'], ['first', 'foreign']];
  expect([left('proofs'), left('executions'), left('segments')]).toEqual(kept);
  expect(left('sessions')).toHaveLength(101);
  expect(left('sessions')).not.toContain(sessionFile({ root }, '100').split('/').at(-1));
});
