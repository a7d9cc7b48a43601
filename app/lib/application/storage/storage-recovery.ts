import { codeOf, Failure, systemCode } from '../../contracts/failure.js';

interface Dependencies {
  migrate: () => Promise<unknown>;
  loadAccount: () => Promise<unknown>;
  /** Forgets a held failure to read the credential. */
  clearCredentialError: () => void;
  /** Makes up for what a start without its data folder left out. */
  recovered: () => Promise<void>;
  /** The public code of a failed migration. */
  errorCode: (error: unknown) => string;
}

/** While the stores can't be brought up to date, the application runs without an account. */
export function createStorageRecovery({
  migrate,
  loadAccount,
  clearCredentialError,
  recovered,
  errorCode,
}: Dependencies) {
  let failure: { error: string } | null = null;
  let recovering: Promise<{ ready: true }> | undefined;

  async function initialize(): Promise<void> {
    try {
      await migrate();
    } catch (error) {
      failure = { error: errorCode(error) };
      return;
    }
    failure = null;
    await loadAccount();
  }

  async function retry(repair?: () => Promise<unknown>): Promise<{ ready: true }> {
    try {
      await repair?.();
      await migrate();
      failure = null;
      clearCredentialError();
      await loadAccount();
      await recovered();
      return { ready: true };
    } catch (error) {
      failure = { error: errorCode(error) };
      throw new Failure(failure.error, { cause: error });
    }
  }

  async function recover(repair?: () => Promise<unknown>): Promise<{ ready: true }> {
    if (recovering) return recovering;
    if (!failure) return { ready: true };
    recovering = retry(repair).finally(() => (recovering = undefined));
    return recovering;
  }

  return { initialize, recover, snapshot: () => failure };
}

const publicCodes = new Set([
  'domain_storage_upgrade_required',
  'domain_storage_checksum_mismatch',
  'domain_storage_layout_mismatch',
  'domain_storage_integrity_failed',
  'domain_backup_invalid',
  'domain_reference_missing',
  'domain_scope_mismatch',
  'artifact_storage_corrupt',
]);

/** Whether a code of these tells of stores that are as they shouldn't be, and not of what keeps them from being used. */
export const tellsOfDamage = (code: string): boolean =>
  code === 'artifact_storage_corrupt' || (code.startsWith('domain_') && code !== 'domain_storage_upgrade_required');

export function storageRecoveryCode(error: unknown): string {
  const code = codeOf(error);
  const cause = systemCode(error) ?? code;
  if (/^SQLITE_(?:CORRUPT|NOTADB)/.test(cause)) return 'domain_storage_integrity_failed';
  if (cause.startsWith('SQLITE_BUSY')) return 'storage_migration_busy';
  if (publicCodes.has(code)) return code;
  if (code === 'storage_version_unsupported') return 'domain_storage_upgrade_required';
  if (code.startsWith('domain_invalid_record:')) return 'domain_storage_integrity_failed';
  return 'storage_migration_failed';
}
