import { verifyArtifactIdentity, type ArtifactIdentity } from '../app/lib/domain/artifacts/artifact-identity.js';
import { artifactAt } from './artifact-addresses.js';
import { originService } from './capabilities.js';
import type { CommentReferences } from './comment-references.js';
import { deviceOf } from './devices.js';
import { check, refuse, type Call, type Routes } from './http.js';
import { readClaims, verifyProof } from './proofs.js';
import type { Account, Store } from './store.js';

/** That an artifact's feedback goes to one computer, which alone knows the conversation. */
export interface Binding {
  id: string;
  device: string;
  /** The agent's, such as "openclaw". */
  runtime: string;
  status: 'active' | 'disabled';
  object: ArtifactIdentity;
}

/** What an agent posted on a platform. */
export interface Reply {
  native_id: string;
  /** The artifact's external id. */
  object: string;
  kind: string;
  parent_id: string;
}

export const activeBinding = (account: Account, externalId: string) =>
  account.bindings?.find(({ object, status }) => object.externalId === externalId && status === 'active');

export function artifactBindingRoutes({ data }: Store, references: Pick<CommentReferences, 'bound'>): Routes {
  /** The binding as its device signed it. A revoked device may still end what it began. */
  function requested({ account, data: request }: Call): Binding {
    const object = verified(request.object);
    const device = deviceOf(data, account, String(readClaims(request.proof)?.device));
    check(device?.publicKey, 'device_proof_invalid', 403);
    const claims = verifyProof(request.proof, device.publicKey, 'artifact-binding');
    const agrees =
      claims.service === originService(data) &&
      claims.space === data.spaceId &&
      claims.object === object.externalId &&
      claims.binding_id === request.binding_id &&
      (claims.tenant ?? '') === (request.tenant_key ?? '');
    check(agrees, 'device_proof_invalid', 403);
    const runtime = typeof claims.runtime === 'string' ? claims.runtime : 'openclaw';
    return { id: request.binding_id, device: device.id, runtime, status: 'active', object };
  }

  const known = ({ bindings = [] }: Account, { id }: Binding) => bindings.find((binding) => binding.id === id);

  return {
    'POST /api/v1/artifact-bindings/resolve': ({ data: { url } }) => {
      const object = artifactAt(url);
      return { object: { ...object, title: titleOf(object.url) } };
    },

    'POST /api/v1/artifact-bindings/bind'(call) {
      const { account } = call;
      const binding = requested(call);
      const former = known(account, binding);
      check(former?.status !== 'disabled', 'artifact_binding_disabled', 409);
      if (former) return receipt(former);
      check(!deviceOf(data, account, binding.device)?.revoked, 'device_route_revoked', 409);
      check(!activeBinding(account, binding.object.externalId), 'artifact_binding_conflict', 409);
      (account.bindings ??= []).push(binding);
      references.bound(account, binding);
      return receipt(binding);
    },

    'POST /api/v1/artifact-bindings/status'(call) {
      const binding = known(call.account, requested(call));
      check(binding, 'artifact_binding_missing', 404);
      return receipt(binding);
    },

    'POST /api/v1/artifact-bindings/disable'(call) {
      const asked = requested(call);
      let binding = known(call.account, asked);
      // Its bind may still be on the way, and must find the door closed.
      if (!binding) (call.account.bindings ??= []).push((binding = asked));
      binding.status = 'disabled';
      return receipt(binding);
    },

    'POST /api/v1/artifact-bindings/reply'({ account, data: { url, native_id } }) {
      const object = artifactAt(url);
      const reply = account.replies?.find((one) => one.native_id === native_id && one.object === object.externalId);
      check(reply, 'reply_receipt_not_found', 404);
      return { object, native_id, kind: reply.kind, parent_id: reply.parent_id };
    },
  };
}

const receipt = ({ id, device, object, status }: Binding) => ({
  version: 1,
  binding_id: id,
  device_id: device,
  status,
  object,
});

function verified(object: unknown): ArtifactIdentity {
  try {
    return verifyArtifactIdentity(object);
  } catch {
    throw refuse(400, 'artifact_identity_invalid');
  }
}

/** In place of what its author called it: "ann/garden #7". */
const titleOf = (url: string) => new URL(url).pathname.slice(1).replace(/\/(?:pull|issues)\//, ' #');
