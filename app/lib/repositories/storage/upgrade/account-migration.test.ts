/*
 * Runs the migration of an account's stores in real child processes and compares what reaches the
 * `failed` callback with the damage done beforehand. Each test fills a store in a temporary
 * folder, bundles the worker and hands its path to `createAccountMigration` together with the real
 * `fork`. The first two change the stores between runs of `migrate`; the last holds a lock and
 * ends the worker or its parent.
 */
import { fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { spoilJSON } from '../../../../../test/support/store/damage.js';
import { fillStore } from '../../../../../test/support/store/history.js';
import { bundle, waitAtGate } from '../../../../../test/support/store/run.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { createAccountMigration, domainDB, domainFile, noteCleanEnd, openDomainFile } from '../index.js';

const script = () => bundle('../../../app/lib/repositories/storage/upgrade/worker.ts', temporaryFolder());

function account() {
  const root = temporaryFolder();
  const statePath = join(root, 'spaces', 'a'.repeat(64), 'bridge.json.state');
  fillStore(statePath, ['one']);
  return { root, statePath };
}

function failures() {
  const found: [string, string][] = [];
  return { found, failed: (path: string, { message }: Error) => void found.push([path, message]) };
}

test('another process finds what this one would, while this one goes on', async () => {
  const { root, statePath } = account();
  const { found, failed } = failures();
  const { migrate } = createAccountMigration({ fork, worker: await script(), failed });
  let turns = 0;
  // Counts turns of this process's event loop. Were the records read in this process, the loop
  // would be blocked and the count would stay near zero.
  const turning = setInterval(() => turns++, 1);
  await migrate(root, { applicationVersion: '1.0.0' });
  clearInterval(turning);
  expect(turns).toBeGreaterThan(10);

  // The damage adds up, yet each run reports one error per store. Five runs give three entries:
  // the first finds the store whole, and the last gets a folder without stores, for which nothing
  // is forked.
  domainDB(statePath, 'agents', (db) => db.exec('DELETE FROM conversations'));
  await migrate(root);
  spoilJSON(domainFile(statePath, 'events'), '{"');
  await migrate(root);
  truncateSync(domainFile(statePath, 'events'), 5000);
  await migrate(root);
  await migrate(temporaryFolder());
  expect(found).toEqual([
    [statePath, 'domain_reference_missing'],
    [statePath, 'SQLITE_CORRUPT'],
    [statePath, 'SQLITE_CORRUPT'],
  ]);
});

test('after a clean end the stores open at once, and what is wrong with them is found later', async () => {
  const { root, statePath } = account();
  const worker = await script();
  const start = () => {
    const { found, failed } = failures();
    const { migrate, stop } = createAccountMigration({ fork, worker, failed });
    onTestFinished(stop);
    return { found, migrate: (version = '1.0.0') => migrate(root, { applicationVersion: version }) };
  };
  domainDB(statePath, 'agents', (db) => db.exec('DELETE FROM conversations'));
  // Written after the deletion, so its stamps include the damage and still match at the start.
  // That chooses `open-first`: `migrate` resolves at the `opened` message, before the reading has
  // reported anything.
  noteCleanEnd(root, '1.0.0');
  const damage = [statePath, 'domain_reference_missing'];
  const first = start();
  await first.migrate();
  expect(first.found).toEqual([]);
  await expect.poll(() => first.found).toEqual([damage]);

  // The start above removed the note, so this run is `verify-first` and resolves when the worker
  // closes; its report is there without polling.
  await first.migrate();
  expect(first.found, 'The note holds once.').toEqual([damage, damage]);
  noteCleanEnd(root, '1.0.0');
  const updated = start();
  await updated.migrate('1.0.1');
  expect(updated.found).toEqual([damage]);
  noteCleanEnd(root, '1.0.0');
  domainDB(statePath, 'agents', (db) => db.exec('DELETE FROM agents'));
  const changed = start();
  await changed.migrate();
  expect(changed.found, 'Somebody wrote to it since.').toEqual([damage]);
});

test('it ends with the application, even while it waits for a store', async () => {
  const { root, statePath } = account();
  const worker = await script();
  const gate = openDomainFile(domainFile(statePath, 'coordination-lock'));
  gate.exec('BEGIN IMMEDIATE');
  const { migrate, stop } = createAccountMigration({ fork, worker, failed: () => {} });
  // `migrate` gets as far as `fork` without yielding, so `stop` already has a child to kill. No
  // result was sent by then, which leaves the preset error to reject with.
  const stopped = migrate(root);
  stop();
  await expect(stopped).rejects.toThrow('storage_migration_failed');

  const parent = `import('node:child_process').then(({ fork }) => {
    fork('${worker}', ['${root}', '', String(process.pid)]).once('spawn', () => console.log('started'));
  })`;
  const application = spawn(process.execPath, ['-e', parent], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Killed any earlier, the parent might not have forked yet, and there would be no worker to
  // outlive it.
  await new Promise((started) => application.stdout.once('data', started));
  const patient = waitAtGate(statePath);
  application.kill('SIGKILL');
  // Both hold the same output: it closes with the last of them.
  const closed = once(application, 'close').then(() => 'ended');
  expect(await Promise.race([closed, patient])).toBe('ended');
  gate.close();
});
