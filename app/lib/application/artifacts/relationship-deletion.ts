import type { ArtifactDeletion } from '../../contracts/artifacts/artifact-bindings.js';
import type { DomainContext } from '../../contracts/domain-context.js';
import { Failure } from '../../contracts/failure.js';
import { conversation } from '../../domain/artifacts/relationship-projection.js';
import { isHex } from '../../domain/ids.js';
import { createSerialQueue } from '../../domain/serial-queue.js';
import type { ArtifactRouting } from '../../repositories/artifacts/artifact-routing.js';
import type { RelationsRepository } from '../../repositories/relations/relations-sqlite.js';

type DeletionContext = Pick<DomainContext, 'statePath' | 'device' | 'assertCurrent' | 'fence'>;

export type RelationshipDeletion = ReturnType<typeof createRelationshipDeletion>;

/**
 * Removes relationships for good. Once a deletion has begun nothing is delivered to its conversation any more;
 * the steps after that can be repeated until all have succeeded, also by a later run of the application.
 */
export function createRelationshipDeletion(
  relations: Pick<RelationsRepository, 'emptyTimelines' | 'purge' | 'deletionScope' | 'sameArtifact'>,
  bindings: ArtifactRouting,
) {
  // The Bridge settles one deletion at a time.
  const queue = createSerialQueue();
  let usersWaiting = 0;

  const settle = (context: DeletionContext, id: string) =>
    queue.add(async () => {
      const { statePath, device, assertCurrent, fence } = context;
      assertCurrent();
      // Another call may have finished it meanwhile.
      if (bindings.begin(statePath, device, id).local_complete) return;
      await fence(id);
      assertCurrent();
      await relations.emptyTimelines(statePath, device, [id]);
      assertCurrent();
      relations.purge(statePath, device, id);
      bindings.finish(statePath, device, id);
    });

  async function settleAll(context: DeletionContext, jobs: readonly ArtifactDeletion[]): Promise<void> {
    usersWaiting++;
    try {
      for (const { binding_id } of jobs) await settle(context, binding_id);
    } finally {
      usersWaiting--;
    }
  }

  /**
   * A relationship from before this computer got its present identity. Nothing is delivered to it any more,
   * and its binding may have been replaced.
   */
  function forget({ statePath, device }: DeletionContext, id: string): void {
    const binding = bindings.find(statePath, id);
    if (binding) bindings.begin(statePath, binding.device_id, id);
    relations.purge(statePath, device, id);
    if (binding) bindings.finish(statePath, binding.device_id, id);
  }

  function isOwn({ statePath, device }: DeletionContext) {
    const own = new Set(bindings.list(statePath, device).map(({ origin }) => origin.id));
    for (const { binding_id } of bindings.deletions(statePath, device)) own.add(binding_id);
    return (id: string) => own.has(id);
  }

  /** Takes them all out of service. Gives the jobs that are still to be settled. */
  function begin(context: DeletionContext, ids: readonly string[]): ArtifactDeletion[] {
    const own = isOwn(context);
    const jobs = bindings.beginMany(context.statePath, context.device, ids.filter(own));
    for (const id of ids) if (!own(id)) forget(context, id);
    return jobs;
  }

  return {
    async deleteManagedRelationship(context: DeletionContext, { id, confirm }: { id?: unknown; confirm?: unknown }) {
      if (confirm !== true || !isHex(id, 32)) throw new Failure('invalid_relationship_request');
      const { statePath, device, assertCurrent } = context;
      assertCurrent();
      const saved = relations.sameArtifact(statePath, device, id);
      if (saved.length === 0 && !isOwn(context)(id)) throw new Failure('relationship_not_found');
      const present = bindings
        .list(statePath, device)
        .filter(({ object }) => object.externalId === saved[0]?.artifact_id)
        .map(({ origin }) => origin.id);
      await settleAll(context, begin(context, [...new Set([id, ...present, ...saved.map((one) => one.id)])]));
      return { deleted: true as const, id };
    },

    async deleteConversationRelationships(
      context: DeletionContext,
      { conversation_id, confirm }: { conversation_id: string; confirm?: unknown },
    ) {
      const { statePath, device, assertCurrent } = context;
      if (confirm !== true) throw new Failure('invalid_relationship_request');
      assertCurrent();
      // A binding counts even before it was ever shown.
      const own = bindings
        .list(statePath, device)
        .filter((record) => conversation(record).id === conversation_id)
        .map(({ origin }) => origin.id);
      const { saved, exists } = relations.deletionScope(statePath, device, conversation_id);
      if (own.length === 0 && !exists) throw new Failure('relationship_not_found');
      const ids = [...new Set([...own, ...saved.map(({ id }) => id)])];
      const jobs = begin(context, ids);
      try {
        await settleAll(context, jobs);
      } catch (error) {
        assertCurrent();
        throw new Failure('relationship_deletion_pending', { cause: error });
      }
      assertCurrent();
      return { deleted: true as const, conversation_id, count: ids.length };
    },

    /** Finishes what was interrupted, unless a user's deletion is at work: what that leaves is for the next time. */
    async recoverRelationshipDeletions(context: DeletionContext): Promise<void> {
      const { statePath, device, assertCurrent } = context;
      if (usersWaiting > 0) return;
      const failures: unknown[] = [];
      for (const { binding_id, local_complete } of bindings.deletions(statePath, device)) {
        if (local_complete) continue;
        try {
          await settle(context, binding_id);
        } catch (error) {
          assertCurrent();
          failures.push(error);
        }
      }
      if (failures.length > 0) throw failures[0];
    },
  };
}
