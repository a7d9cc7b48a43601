import { codeOf, Failure } from '../../contracts/failure.js';

/** True when the service refused the key itself; every other failure leaves the verdict on a login as it was. */
export function loginRejected(error: unknown): boolean {
  const code = codeOf(error);
  if (code === 'account_identity_changed') return true;
  return error instanceof Failure && error.status === 401 && ['api_key_invalid', 'account_deleted'].includes(code);
}

/** Whether another keyring, or this one once it is open, may let the stored profile be read. */
export const keyringMayHelp = (readError: string): boolean =>
  ['linux_secret_store_unavailable', 'local_credentials_lost'].includes(readError);

const passed = ['linux_secret_store_unavailable', 'unsupported_data_version', 'application_is_quitting'];

/** What a user is told when the stored profile could not be read. */
export function credentialReadError(error: unknown): string {
  const code = codeOf(error);
  if (code === 'system_keychain_unavailable') return 'secure_storage_temporarily_unavailable';
  if (code === 'vault_key_missing' || code === 'vault_value_invalid') return 'local_credentials_lost';
  if (code.startsWith('vault_')) return 'secure_storage_read_failed';
  if (error instanceof SyntaxError) return 'local_credentials_invalid';
  return passed.includes(code) ? code : 'local_credentials_unreadable';
}
