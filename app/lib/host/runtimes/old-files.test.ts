import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { removeOldFiles } from './old-files.js';

test('what calls and deliveries leave behind goes when nobody can ask for it any more', async () => {
  const root = temporaryFolder();
  const days = (count: number) => count * 86_400;
  for (const [folder, name, age] of [
    ['proofs', 'new', 0],
    ['proofs', 'old', days(2)],
    ['executions', 'last-month', days(30)],
    ['executions', 'last-year', days(300)],
    ['sessions', 'last-year', days(300)],
  ] as const) {
    const file = join(root, folder, name);
    mkdirSync(join(root, folder), { recursive: true });
    if (folder === 'executions') mkdirSync(file);
    else writeFileSync(file, '');
    const time = Date.now() / 1000 - age;
    utimesSync(file, time, time);
  }
  await removeOldFiles({ runtime: 'claude-code', root }, Date.now);
  const left = ['proofs', 'executions', 'sessions'].map((folder) => readdirSync(join(root, folder)));
  expect(left).toEqual([['new'], ['last-month'], ['last-year']]);
});
