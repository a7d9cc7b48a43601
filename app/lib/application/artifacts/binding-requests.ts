/*
 * Binds an artifact to a conversation and ends such a binding again. A new binding is stored as
 * `pending` and an ending one as `disabling` before the service is asked through `callFor`;
 * `settle` then records the answer. A request that breaks off in between leaves a status from
 * which binding-sync.ts repeats the same call. `assertCurrent` is asked again after each awaited
 * call that succeeds, before its result reaches the store.
 */
import { randomBytes, type JsonWebKey } from 'node:crypto';
import { senderForOrigin } from '../../../integrations/openclaw/sender.mjs';
import type { Capabilities } from '../../contracts/account.js';
import type { ArtifactBinding, ArtifactObject } from '../../contracts/artifacts/artifact-bindings.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { WorkContext } from '../../data-contracts/index.js';
import { verifyArtifactIdentity, type ArtifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import { signBinding } from '../../domain/artifacts/binding-request.js';
import { sameRuntimeConversation } from '../../domain/artifacts/runtime-conversation.js';
import { beginning } from '../../domain/facts.js';
import { isHex } from '../../domain/ids.js';
import {
  readArtifactBinding,
  readArtifactBindingByID,
  replaceArtifactBinding,
  saveArtifactBinding,
} from '../../repositories/artifacts/artifact-store.js';
import { callFor, retainFailure, settle, type BindingContext } from './binding-calls.js';

/** What a resolver knows of the artifact at an address. */
export interface ResolvedArtifact {
  object: ArtifactIdentity & Partial<ArtifactObject>;
  /**
   * Has to equal the stored one when the artifact is bound again. Missing on both sides counts as
   * equal.
   */
  tenant_key?: string;
  locally_verified?: boolean;
  /** The platform's own time at that moment, where it tells. */
  bound_at?: number;
}

type ResolveArtifact = (url: string) => Promise<ResolvedArtifact>;

export interface Conversation {
  session: string;
  agent: string;
  /** Absent for OpenClaw. */
  work_context?: WorkContext;
}

export interface BindInput extends Conversation {
  url: string;
  original_sender?: unknown;
}

interface DisableInput extends Conversation {
  binding_id?: string;
  object?: unknown;
}

export interface OriginResult {
  contract_version: 2;
  binding_id: string;
  status: 'verified' | 'disabled';
  object?: ArtifactObject;
  url?: string;
}

/**
 * `device` is left out because `identity.device` takes its place.
 */
interface BindRequest extends Omit<BindingContext, 'device'> {
  input: BindInput;
  profile: { spaceId: string };
  identity: { device: string; privateKey: JsonWebKey };
  caps: Capabilities;
  resolve: ResolveArtifact;
}

/** Binds the artifact at an address to the conversation that made it. */
export async function bindArtifact(request: BindRequest): Promise<OriginResult> {
  const { input, identity, caps, statePath, resolve, assertCurrent } = request;
  if (caps.artifactBindingsVersion !== 1) throw new Failure('artifact_binding_upgrade_required');
  const found = await resolve(input.url);
  // The identity has to hold before it serves as the key for the lookup in the store.
  verifyArtifactIdentity(found.object);
  assertCurrent();

  const previous = readArtifactBinding(statePath, found.object);
  if (previous) {
    const { origin, tenant_key } = previous;
    // Only the conversation that holds the artifact may bind it again. For that one a repeated
    // call is harmless, as `newRecord` keeps the id and the proof.
    if (origin.binding_version !== 1 || !sameConversation(previous, input)) {
      throw new Failure('artifact_binding_conflict');
    }
    // An ended binding isn't revived by binding again, not even while the service has yet to
    // confirm the end.
    if (origin.status === 'disabled' || origin.status === 'disabling') throw new Failure('artifact_binding_disabled');
    if (tenant_key !== found.tenant_key) throw new Failure('artifact_tenant_mismatch');
  }

  // This computer has got another identity since. The same conversation may go on, under a new binding.
  const orphan = previous !== null && previous.device_id !== identity.device;
  // Ended before it is replaced: if the service fails here, the throw leaves the old record
  // stored, and the next attempt starts from it again.
  if (orphan) await endOrphan(request, previous);
  const record = newRecord(request, found, previous, orphan);
  // Stored before the service is asked: if the answer is lost, a new record is still `pending`,
  // and the sync binds it under the same id and proof.
  if (orphan) replaceArtifactBinding(statePath, record, previous);
  else saveArtifactBinding(statePath, record, previous ?? record);
  assertCurrent();

  let status;
  try {
    status = await callFor(request, 'bind', record);
  } catch (error) {
    retainFailure(statePath, record, error);
    throw error;
  }
  assertCurrent();
  settle(statePath, record, status);
  return { ...resultOf(record, status), object: record.object };
}

async function endOrphan(request: BindRequest, orphan: ArtifactBinding): Promise<void> {
  try {
    await callFor(request, 'disable', orphan);
  } catch (error) {
    // Either code means that nothing is left to end, so the new binding may go ahead.
    if (!['artifact_binding_disabled', 'artifact_binding_missing'].includes(codeOf(error))) throw error;
  }
  request.assertCurrent();
}

/** As long as a stored title may be. */
const titleLength = 16384;

function newRecord(
  { input, identity, profile, caps }: BindRequest,
  found: ResolvedArtifact,
  previous: ArtifactBinding | null,
  orphan: boolean,
): ArtifactBinding {
  const object = found.object as ArtifactObject;
  // A missing title compares as undefined and passes untouched. A longer one is cut in place, on
  // the object that the resolver returned.
  if (object.title?.length > titleLength) {
    object.title = beginning(object.title, titleLength);
  }
  // An orphan passes on neither id nor proof, because its proof belongs to the former identity.
  // Its work context and sender are still taken into account below.
  const kept = orphan ? null : previous;
  // 16 random bytes give 32 hex digits, the length by which `disableArtifact` recognises a binding
  // id.
  const id = kept?.origin.id ?? randomBytes(16).toString('hex');
  const claims = { id, object: object.externalId, runtime: input.work_context?.runtime, tenant: found.tenant_key };
  const proof = kept?.origin.proof ?? signBinding(claims, caps, profile, identity);
  // The order of the spreads matters: in `origin` a kept status such as `verified` overrides
  // `pending`, while version, id and proof override whatever was kept.
  return {
    ...found,
    object,
    ...(object.provider === 'gitlab' && { bound_at: kept?.bound_at ?? found.bound_at ?? Date.now() }),
    device_id: identity.device,
    session_id: input.session,
    agent_id: input.agent,
    ...(input.work_context && { work_context: (previous ?? input).work_context }),
    original_sender: senderForOrigin(previous, input.original_sender, previous !== null),
    origin: { status: 'pending', ...kept?.origin, binding_version: 1, id, proof },
  };
}

interface DisableRequest extends BindingContext {
  input: DisableInput;
}

/** Ends the delivery of an artifact's feedback for good. What the service doesn't confirm now, it is asked later. */
export async function disableArtifact(request: DisableRequest): Promise<OriginResult> {
  const { input, statePath, device, assertCurrent } = request;
  assertCurrent();
  // An id of the wrong form isn't an error by itself: the lookup falls back to the object.
  const record = isHex(input.binding_id, 32)
    ? readArtifactBindingByID(statePath, input.binding_id)
    : readArtifactBinding(statePath, input.object);
  // A missing record makes this false too, so an unknown binding and somebody else's fail with the
  // same code.
  const own = record?.origin.binding_version === 1 && record.device_id === device && sameConversation(record, input);
  if (!own) throw new Failure('artifact_binding_conflict');
  if (record.origin.status === 'disabled') return resultOf(record, 'disabled');

  // Saved before the call and not taken back if it throws, so that `callOf` in the sync chooses
  // `disable` for this record.
  record.origin.status = 'disabling';
  saveArtifactBinding(statePath, record);
  assertCurrent();
  await callFor(request, 'disable', record);
  assertCurrent();
  settle(statePath, record, 'disabled');
  return resultOf(record, 'disabled');
}

const sameConversation = (record: ArtifactBinding, { session, agent, work_context }: Conversation) =>
  record.session_id === session &&
  record.agent_id === agent &&
  sameRuntimeConversation(record.work_context, work_context);

/**
 * The status is a parameter because in `bindArtifact` it is the service's answer, which may be
 * `disabled` even there.
 */
const resultOf = ({ origin, object }: ArtifactBinding, status: OriginResult['status']): OriginResult => ({
  contract_version: 2,
  binding_id: origin.id,
  status,
  url: object.url,
});
