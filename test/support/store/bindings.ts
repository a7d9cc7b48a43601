/*
 * Brings artifact bindings in a test's store to wanted states, through the application's own store
 * functions. Ids follow from a number alone, so a binding made from a number can later be deleted
 * by the name of that number.
 */
import type { ArtifactBinding } from '../../../app/lib/contracts/artifacts/artifact-bindings.js';
import { codeOf } from '../../../app/lib/contracts/failure.js';
import { artifactIdentity } from '../../../app/lib/domain/artifacts/artifact-identity.js';
import { hash } from '../../../app/lib/domain/facts.js';
import * as store from '../../../app/lib/repositories/artifacts/artifact-store.js';
import { device } from './records.js';

/** Brings the bindings to these states; an id stands for a deletion. What is over stays so. */
export function saveBindings(statePath: string, bindings: readonly (ArtifactBinding | string)[]): void {
  for (const binding of bindings) {
    try {
      if (typeof binding === 'string') store.beginArtifactDeletion(statePath, device, binding);
      else save(statePath, binding);
    } catch (error) {
      // With these codes the loop goes on to the next entry. Any other failure ends it, and the
      // entries before it stay saved.
      const over = ['relationship_not_found', 'relationship_deleted', 'artifact_binding_disabled'];
      if (!over.includes(codeOf(error))) throw error;
    }
  }
}

function save(statePath: string, binding: ArtifactBinding): void {
  const saved = store.readArtifactBindingByID(statePath, binding.origin.id);
  // The store gets a clone, so the test's own object stays untouched whatever happens to the saved
  // one.
  if (!saved) return store.saveArtifactBinding(statePath, structuredClone(binding));
  // For an id that is stored already only the status is carried over; other differences in the
  // given binding are ignored.
  saved.origin.status = binding.origin.status;
  store.saveArtifactBinding(statePath, saved);
}

export const bindingName = (number: number) => hash(['binding', number]).slice(0, 32);

/**
 * The pull request's number is one higher than the binding's, so binding 0 belongs to pull request
 * 1.
 */
export function testBinding(number: number, origin: Partial<ArtifactBinding['origin']> = {}): ArtifactBinding {
  return {
    device_id: device,
    session_id: `session-${number}`,
    agent_id: 'main',
    object: { ...artifactIdentity('github', 'pull_request', number + 1), title: `Plan ${number}`, url: '' },
    origin: { id: bindingName(number), status: 'verified', proof: `proof ${number}`, binding_version: 1, ...origin },
  };
}
