import type { ArtifactBinding, ArtifactObject, BindingRequest } from '../../contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../contracts/failure.js';
import { verifyArtifactIdentity } from './artifact-identity.js';

export function bindingRequest(
  { object, origin, tenant_key }: ArtifactBinding,
  sent: Partial<ArtifactObject> = object,
): BindingRequest {
  return {
    version: 1,
    binding_id: origin.id,
    object: sent,
    proof: origin.proof,
    url: object.url,
    tenant_key,
    locally_verified: object.provider !== 'github',
  };
}

/** What the service says of this binding. An answer about anything else is refused. */
export function receiptStatus(
  receipt: unknown,
  binding: { binding_id: string; device_id: string; object_key: string },
): 'active' | 'disabled' {
  const { version, binding_id, device_id, status, object } = (receipt ?? {}) as Record<string, unknown>;
  const agrees =
    version === 1 &&
    binding_id === binding.binding_id &&
    device_id === binding.device_id &&
    (status === 'active' || status === 'disabled') &&
    verifyArtifactIdentity(object).externalId === binding.object_key;
  if (!agrees) throw new Failure('artifact_binding_response_mismatch');
  return status;
}
