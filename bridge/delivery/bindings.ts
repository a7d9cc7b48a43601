import type { ArtifactBinding } from '../../app/lib/contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../app/lib/contracts/failure.js';
import { deviceClaims } from '../../app/lib/domain/account/device-proof.js';
import { isUnlinked, readArtifactBindingByID } from '../../app/lib/repositories/artifacts/artifact-store.js';
import type { Assignment } from '../configuration.js';
import type { Batch } from '../store/records.js';

/** These say that a batch can never be delivered. Whatever else fails may pass, and the batch waits. */
export const finalCodes: ReadonlySet<string> = new Set([
  'artifact_binding_disabled',
  'artifact_local_binding_missing',
  'relationship_deleted',
  'original_session_not_found',
  'original_session_ambiguous',
  'openclaw_session_owner_mismatch',
  'invalid_review_events',
]);

/** The binding that sends a batch to its conversation, or a failure: it may have changed since the feedback came. */
export function bindingOf(
  { configuration, statePath }: Pick<Assignment, 'configuration' | 'statePath'>,
  batch: Batch,
): ArtifactBinding {
  const { device_id } = configuration;
  const binding = readArtifactBindingByID(statePath, batch.binding_id);
  if (!binding) {
    const unlinked = isUnlinked(statePath, batch.artifact, batch.binding_id);
    throw new Failure(unlinked ? 'relationship_deleted' : 'artifact_local_binding_missing');
  }
  const { status } = binding.origin;
  if (status === 'disabling' || status === 'disabled') throw new Failure('artifact_binding_disabled');
  const own = binding.device_id === device_id && binding.object.externalId === batch.artifact;
  if (!own || !isProven(configuration, binding)) throw new Failure('artifact_local_binding_missing');
  if (status !== 'verified') throw new Failure('artifact_binding_pending');
  return binding;
}

/** Whoever could write to the store alone must not be able to send feedback into another conversation. */
function isProven(configuration: Assignment['configuration'], { object, origin }: ArtifactBinding): boolean {
  const { route_public_key, origin_service, space_id, device_id } = configuration;
  if (!route_public_key || !origin_service) throw new Failure('service_protocol_not_ready');
  const claims = deviceClaims(origin.proof, route_public_key);
  const expected = {
    purpose: 'artifact-binding',
    service: origin_service,
    space: space_id,
    device: device_id,
    object: object.externalId,
    binding_id: origin.id,
  };
  return Object.entries(expected).every(([name, value]) => claims?.[name] === value);
}
