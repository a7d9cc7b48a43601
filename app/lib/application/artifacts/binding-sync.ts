import type { ArtifactBinding, ArtifactDeletion, BindingRequest } from '../../contracts/artifacts/artifact-bindings.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import { receiptStatus } from '../../domain/artifacts/binding-request.js';
import {
  artifactDeletionError,
  finishArtifactDeletion,
  listArtifactBindings,
  unconfirmedArtifactDeletions,
} from '../../repositories/artifacts/artifact-store.js';
import { callFor, retainFailure, settle, type BindingContext } from './binding-calls.js';

interface SyncRequest extends BindingContext {
  /** Only bindings whose last request has an unknown outcome. */
  pendingOnly?: boolean;
  onError?: (error: unknown) => unknown;
}

/** So many requests at once: after some months there are hundreds of bindings, and receiving waits for all of them. */
const atOnce = 8;

/** Brings the device's bindings and the service's view of them together again. */
export async function syncArtifactBindings(request: SyncRequest): Promise<void> {
  const { statePath, device, pendingOnly } = request;
  const left = listArtifactBindings(statePath, device, { pendingOnly });
  const work = async () => {
    try {
      for (let record; (record = left.shift());) await syncBinding(request, record);
    } catch (error) {
      left.length = 0;
      throw error;
    }
  };
  const ended = await Promise.allSettled(Array.from({ length: atOnce }, work));
  for (const end of ended) if (end.status === 'rejected') throw end.reason;
}

async function syncBinding(request: SyncRequest, record: ArtifactBinding): Promise<void> {
  const { statePath, assertCurrent, onError } = request;
  assertCurrent();
  let status: 'verified' | 'disabled';
  try {
    status = await callFor(request, callOf(record), record);
  } catch (error) {
    assertCurrent();
    unlessOvertaken(() => retainFailure(statePath, record, error));
    await onError?.(error);
    return;
  }
  assertCurrent();
  unlessOvertaken(() => settle(statePath, record, status));
}

function callOf({ origin: { status } }: ArtifactBinding) {
  if (status === 'pending') return 'bind';
  return status === 'disabling' ? 'disable' : 'status';
}

const overtaken = new Set([
  'artifact_binding_conflict',
  'artifact_binding_disabled',
  'artifact_local_binding_missing',
  'relationship_deleted',
]);

/** While the service was asked, an agent or the user may have written something newer. That stands. */
function unlessOvertaken(save: () => void): void {
  try {
    save();
  } catch (error) {
    if (!overtaken.has(codeOf(error))) throw error;
  }
}

interface DeletionContext extends Omit<BindingContext, 'device'> {
  prove: (job: ArtifactDeletion) => Promise<string>;
}

/** Tells the service of deleted bindings until it has confirmed each. */
export async function syncArtifactDeletions(request: DeletionContext): Promise<void> {
  const { statePath, assertCurrent } = request;
  for (const job of unconfirmedArtifactDeletions(statePath)) {
    const { device_id, binding_id } = job;
    assertCurrent();
    try {
      await disable(request, job);
    } catch (error) {
      assertCurrent();
      const mismatch = 'artifact_binding_response_mismatch';
      const code = codeOf(error) === mismatch ? mismatch : 'relationship_cleanup_pending';
      artifactDeletionError(statePath, device_id, binding_id, code);
      continue;
    }
    finishArtifactDeletion(statePath, device_id, binding_id, true);
  }
}

async function disable({ send, prove, assertCurrent }: DeletionContext, job: ArtifactDeletion): Promise<void> {
  const request = JSON.parse(job.request!) as BindingRequest;
  // Of a binding that was damaged only its id is left.
  request.proof ??= await prove(job);
  const receipt = await send('/api/v1/artifact-bindings/disable', request);
  assertCurrent();
  if (receiptStatus(receipt, job) !== 'disabled') throw new Failure('artifact_binding_response_mismatch');
}
