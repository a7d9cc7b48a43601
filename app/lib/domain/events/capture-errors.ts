import { codeOf } from '../../contracts/failure.js';
import { IdentityFailure, type IdentityField } from '../artifacts/artifact-identity.js';

const sourceCodes = new Set([
  'invalid_json',
  'invalid_artifact',
  'invalid_gitlab_instance',
  'gitlab_http_private_required',
]);
const identityFields: Record<IdentityField, true> = {
  identity_version: true,
  provider: true,
  kind: true,
  native_id: true,
  instance: true,
  externalId: true,
};
const identityCode = new RegExp(`^artifact_identity_invalid(?::(?:${Object.keys(identityFields).join('|')}))?$`);
const domainCode = /^domain_[a-z_]+(?::[A-Za-z0-9_.[\]]+)?$/;

/** The code as it may be logged and shown. Any other text could carry data of its source. */
export function captureCode(value: unknown): string {
  const known =
    typeof value === 'string' &&
    value.length <= 240 &&
    (sourceCodes.has(value) || identityCode.test(value) || domainCode.test(value));
  return known ? value : 'domain_capture_pending';
}

/** What is wrong with a source, or null when the failure isn't the source's. */
export function sourceFailureCode(error: unknown): string | null {
  const code = codeOf(error);
  if (error instanceof IdentityFailure && error.identityField) return captureCode(`${code}:${error.identityField}`);
  const bySource =
    code === 'artifact_identity_invalid' ||
    sourceCodes.has(code) ||
    code.startsWith('domain_source_') ||
    /^domain_invalid_record(?::|$)/.test(code);
  return bySource ? captureCode(code) : null;
}
