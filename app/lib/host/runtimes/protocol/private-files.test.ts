import { mkdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { changePrivate } from './private-files.js';

test.each([
  ['a moment ago', 0, 0, 'runtime_registry_busy'],
  ['by a process that was killed', 11_000, 0, {}],
  ['before the clock was set back', -3_600_000, 0, {}],
  ['a moment ago, on a server whose clock is ahead', 0, -60_000, 'runtime_registry_busy'],
  ['by a process that was killed, on such a server', 3_600_000, -60_000, {}],
])('a lock that was taken %s', async (_name, age, clock, expected) => {
  const file = join(temporaryFolder(), 'record.json');
  mkdirSync(`${file}.lock`);
  utimesSync(`${file}.lock`, new Date(), new Date(Date.now() - age));
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + clock });
  onTestFinished(() => void vi.useRealTimers());
  const changed = await changePrivate<object>(file, () => ({})).catch((error: Error) => error.message);
  expect(changed).toEqual(expected);
});
