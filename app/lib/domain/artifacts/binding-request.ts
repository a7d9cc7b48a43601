/*
 * Builds the request for an artifact binding, signs the claim that ties it to a device and checks
 * the service's answer. bindingRequest copies a proof it is given and signs nothing; signBinding
 * produces the signed form through signDevice. receiptStatus accepts a status only if binding,
 * device and artifact all match.
 */
import type { JsonWebKey } from 'node:crypto';
import type { Capabilities } from '../../contracts/account.js';
import type { ArtifactBinding, ArtifactObject, BindingRequest } from '../../contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../contracts/failure.js';
import { signDevice } from '../account/device-proof.js';
import { verifyArtifactIdentity } from './artifact-identity.js';

/**
 * sent may hold just part of the object, while url and locally_verified are still taken from the
 * full one.
 */
export function bindingRequest(
  {
    object,
    origin,
    tenant_key,
  }: Pick<ArtifactBinding, 'object' | 'tenant_key'> & {
    origin: Pick<ArtifactBinding['origin'], 'id' | 'proof'>;
  },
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

interface Claims {
  id: string;
  /** The artifact's external id. */
  object: string;
  /**
   * An undefined runtime disappears from the signed text, as JSON.stringify omits it; an empty
   * tenant is left out the same way.
   */
  runtime?: string;
  tenant?: string;
}

/** Tells the service that the binding is this computer's. */
export const signBinding = (
  { id, object, runtime, tenant }: Claims,
  { originService }: Capabilities,
  { spaceId }: { spaceId: string },
  { device, privateKey }: { device: string; privateKey: JsonWebKey },
): string =>
  signDevice(
    {
      v: 1,
      purpose: 'artifact-binding',
      service: originService,
      space: spaceId,
      device,
      object,
      binding_id: id,
      runtime,
      tenant: tenant || undefined,
    },
    privateKey,
  );

/** What the service says of this binding. An answer about anything else is refused. */
export function receiptStatus(
  receipt: unknown,
  binding: { binding_id: string; device_id: string; object_key: string },
): 'active' | 'disabled' {
  const { version, binding_id, device_id, status, object } = (receipt ?? {}) as Record<string, unknown>;
  // The identity check comes last, so the cheaper mismatches end here first. A malformed object
  // throws its own IdentityFailure instead of the mismatch code below.
  const agrees =
    version === 1 &&
    binding_id === binding.binding_id &&
    device_id === binding.device_id &&
    (status === 'active' || status === 'disabled') &&
    verifyArtifactIdentity(object).externalId === binding.object_key;
  if (!agrees) throw new Failure('artifact_binding_response_mismatch');
  return status;
}
