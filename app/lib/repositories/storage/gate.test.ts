/*
 * Tries the gate from outside and from a second process. Each test fills a store of its own in a
 * temporary folder, lets entries through, then holds or alters the files behind the gate's back
 * and watches how the next entry ends. No state is shared between the tests, except the clock,
 * which one of them moves and puts back.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { contentOf, fillStore } from '../../../../test/support/store/history.js';
import { bundle, ended, start } from '../../../../test/support/store/run.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { domainDB, domainFile, openDomainFile, withDomainStorage } from './index.js';

function filledStore(): string {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  fillStore(statePath, ['one']);
  return statePath;
}

test('a second process waits at the gate, and enters when the first is killed', async () => {
  const statePath = filledStore();
  const script = await bundle('process.ts', temporaryFolder());
  const holder = start(script, { statePath, work: 'hold' });
  await new Promise((entered) => holder.stdout.once('data', entered));

  const before = contentOf(statePath);
  const began = performance.now();
  // The lock connection waits up to 5000 ms for its BEGIN IMMEDIATE, so the refusal can't come at
  // once.
  expect(() => domainDB(statePath, 'events', () => 'entered')).toThrow(
    expect.objectContaining({ code: 'SQLITE_BUSY' }),
  );
  expect(performance.now() - began).toBeGreaterThan(4500);
  expect(contentOf(statePath)).toEqual(before);

  // SIGKILL leaves no time for a `finally`; the lock goes because the system closes the dead
  // process's files.
  holder.kill('SIGKILL');
  await ended(holder);
  expect(domainDB(statePath, 'events', () => 'entered')).toBe('entered');
});

test('a store that was long found right is looked at again once somebody touched it', () => {
  const statePath = filledStore();
  const enter = () => withDomainStorage(statePath, () => 'entered');
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect([enter(), enter()]).toEqual(['entered', 'entered']);
  // This connection stays open for the first refusal and is closed before the second: the index
  // must be noticed either way.
  const db = openDomainFile(domainFile(statePath, 'agents'));
  db.exec('CREATE INDEX mine ON agents (id)');
  expect(enter).toThrow('domain_storage_layout_mismatch');
  db.close();
  expect(enter).toThrow('domain_storage_layout_mismatch');
});
