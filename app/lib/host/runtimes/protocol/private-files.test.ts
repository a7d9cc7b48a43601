import { mkdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { changePrivate } from './private-files.js';

test.each([0, 11_000, -3_600_000])(
  'a lock that was left %d ms ago, by a clock that may have been set since',
  async (age) => {
    const file = join(temporaryFolder(), 'record.json');
    mkdirSync(`${file}.lock`);
    utimesSync(`${file}.lock`, new Date(), new Date(Date.now() - age));
    const changed = changePrivate<object>(file, () => ({}));
    if (age) await expect(changed).resolves.toEqual({});
    else await expect(changed).rejects.toThrow('runtime_registry_busy');
  },
);
