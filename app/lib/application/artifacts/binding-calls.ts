import type { ArtifactBinding } from '../../contracts/artifacts/artifact-bindings.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import { bindingRequest, receiptStatus } from '../../domain/artifacts/binding-request.js';
import { readArtifactBindingByID, saveArtifactBinding } from '../../repositories/artifacts/artifact-store.js';

/** The fence of one operation, and its way to the hosted service. */
export interface BindingContext {
  statePath: string;
  device: string;
  send: (endpoint: string, data: unknown) => Promise<unknown>;
  assertCurrent: () => void;
}

type BindingCall = 'bind' | 'disable' | 'status';

export async function callFor(
  { send }: Pick<BindingContext, 'send'>,
  call: BindingCall,
  record: ArtifactBinding,
): Promise<'verified' | 'disabled'> {
  const receipt = await send(`/api/v1/artifact-bindings/${call}`, bindingRequest(record));
  const { device_id, object, origin } = record;
  const status = receiptStatus(receipt, { binding_id: origin.id, device_id, object_key: object.externalId });
  if (call === 'disable' && status !== 'disabled') throw new Failure('artifact_binding_response_mismatch');
  return status === 'active' ? 'verified' : 'disabled';
}

export function settle(statePath: string, record: ArtifactBinding, status: 'verified' | 'disabled'): void {
  // Each start of receiving asks about thousands, of which hardly any has changed.
  if (record.origin.status === status && !record.origin.error) return;
  record.origin.status = status;
  delete record.origin.error;
  try {
    saveArtifactBinding(statePath, record);
  } catch (error) {
    // A start of receiving may have asked the same at the same time, and written the same answer.
    if (readArtifactBindingByID(statePath, record.origin.id)?.origin.status !== status) throw error;
  }
}

/** Asking again changes nothing about these. */
const terminal = new Set([
  'artifact_binding_conflict',
  'artifact_binding_disabled',
  'artifact_tenant_mismatch',
  'artifact_binding_missing',
  'artifact_binding_response_mismatch',
]);

/** Keeps a failure that no retry mends; after any other one the record waits as it is. */
export function retainFailure(statePath: string, record: ArtifactBinding, error: unknown): void {
  const code = codeOf(error);
  const { origin } = record;
  if (!terminal.has(code) || origin.error === code) return;
  if (code === 'artifact_binding_disabled') origin.status = 'disabled';
  else if (origin.status !== 'disabling') origin.status = 'needs_attention';
  origin.error = code;
  saveArtifactBinding(statePath, record);
}
