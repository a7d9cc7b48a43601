/*
 * Checks on real files that a missing file alone reads as absent preferences, and that an export
 * is overwritten whole with access for its owner only.
 */
import { readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { preferencesExist, writeDiagnosticFile } from './application-files.js';

test('only a missing file counts as missing preferences', async () => {
  const file = join(temporaryFolder(), 'preferences.json');
  expect(await preferencesExist(file)).toBe(false);
  await writeFile(file, '{}');
  expect(await preferencesExist(file)).toBe(true);
  // A path below a regular file gives ENOTDIR instead of ENOENT, and that has to reach the caller
  // as an error.
  await expect(preferencesExist(join(file, 'below'))).rejects.toThrow('ENOTDIR');
});

test('an export is its owner’s alone and replaces a longer one', async () => {
  const file = join(temporaryFolder(), 'export');
  await writeDiagnosticFile(file, 'a longer text');
  await writeDiagnosticFile(file, 'short');
  expect(await readFile(file, 'utf8')).toBe('short');
  expect((await stat(file)).mode & 0o777).toBe(0o600);
});
