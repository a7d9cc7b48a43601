/*
 * Tests how a failed storage migration is held, retried and named. The steps are recorded in
 * order, and `failure` decides whether the next migration throws.
 */
import { expect, test } from 'vitest';
import { createStorageRecovery, storageRecoveryCode } from './storage-recovery.js';

test('the account waits until the stores are ready', async () => {
  const steps: string[] = [];
  let failure: Error | undefined = new Error('domain_invalid_record:events.id');
  const recovery = createStorageRecovery({
    migrate: async () => {
      steps.push('migrate');
      if (failure) throw failure;
    },
    loadAccount: async () => void steps.push('load'),
    clearCredentialError: () => void steps.push('clear'),
    recovered: async () => void steps.push('recovered'),
    errorCode: storageRecoveryCode,
  });
  // Doesn't reject: the failure is kept for `snapshot`, and the account isn't loaded.
  await recovery.initialize();
  expect(recovery.snapshot()).toEqual({ error: 'domain_storage_integrity_failed' });

  failure = new Error('disk I/O error');
  await expect(recovery.recover()).rejects.toThrow('storage_migration_failed');
  expect(recovery.snapshot()).toEqual({ error: 'storage_migration_failed' });

  failure = undefined;
  // The second call gets the promise of the first, so both share one migration.
  await expect(Promise.all([recovery.recover(), recovery.recover()])).resolves.toEqual([
    { ready: true },
    { ready: true },
  ]);
  // Nothing is held as failed any more, so this adds no step.
  await recovery.recover();
  expect(recovery.snapshot()).toBeNull();
  expect(steps).toEqual(['migrate', 'migrate', 'migrate', 'clear', 'load', 'recovered']);
});

// SQLite codes match by their beginning, which covers `SQLITE_CORRUPT_INDEX`. A code in the public
// set passes unchanged, and one that fits no case, like the last, becomes the general failure.
test.each([
  ['storage_version_unsupported', 'domain_storage_upgrade_required'],
  ['SQLITE_BUSY', 'storage_migration_busy'],
  ['SQLITE_CORRUPT_INDEX', 'domain_storage_integrity_failed'],
  ['domain_scope_mismatch', 'domain_scope_mismatch'],
  ['migration_symbolic_link', 'storage_migration_failed'],
])('%s is shown as %s', (code, shown) => {
  expect(storageRecoveryCode(new Error(code))).toBe(shown);
});
