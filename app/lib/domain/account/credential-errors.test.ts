/*
 * Feeds credentialReadError failures, a JSON syntax error and a file-system error, and checks the
 * code each becomes. The exact vault_key_missing must win over the general vault_ prefix, while
 * EACCES falls through to the last resort.
 */
import { expect, test } from 'vitest';
import { Failure } from '../../contracts/failure.js';
import { credentialReadError } from './credential-errors.js';

test.each([
  [new Failure('system_keychain_unavailable'), 'secure_storage_temporarily_unavailable'],
  [new Failure('vault_file_invalid'), 'secure_storage_read_failed'],
  [new Failure('vault_key_missing'), 'local_credentials_lost'],
  [new SyntaxError('Unexpected end of JSON input'), 'local_credentials_invalid'],
  [new Failure('unsupported_data_version'), 'unsupported_data_version'],
  [Object.assign(new Error('EACCES: permission denied'), { code: 'EACCES' }), 'local_credentials_unreadable'],
])('%s', (error, code) => {
  expect(credentialReadError(error)).toBe(code);
});
