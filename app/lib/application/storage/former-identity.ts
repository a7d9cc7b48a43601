import type { DomainContext } from '../../contracts/domain-context.js';
import { historyPartition } from '../../domain/account/account-scope.js';
import { createPace } from '../../host/pace.js';
import type { ArtifactRouting } from '../../repositories/artifacts/artifact-routing.js';
import type { RelationsRepository } from '../../repositories/relations/relations-sqlite.js';
import { formerDevices, moveRecords } from '../../repositories/storage/former-devices.js';

interface Dependencies {
  ingest: (context: DomainContext) => Promise<unknown>;
  /** Adds the saved signals of one journal partition to those of the context's. */
  takeOverSignals: (context: DomainContext, partition: string) => void;
  bindings: Pick<ArtifactRouting, 'deletions' | 'finish'>;
  relations: Pick<RelationsRepository, 'purge'>;
}

/**
 * After a lost keyring or a revoked route this computer has another device id. What it knew under the earlier one
 * comes along; then the earlier journals are left alone.
 */
export function createFormerIdentity({ ingest, takeOverSignals, bindings, relations }: Dependencies) {
  let settled = '';

  /** Under the new id nobody would know that these were to go. */
  function finishDeletions(statePath: string, device: string): void {
    for (const { binding_id, local_complete } of bindings.deletions(statePath, device)) {
      if (local_complete) continue;
      relations.purge(statePath, device, binding_id);
      bindings.finish(statePath, device, binding_id);
    }
  }

  return async function bringAlong(context: DomainContext): Promise<void> {
    const { statePath, device, owner, assertCurrent } = context;
    if (settled === `${statePath} ${device}`) return;
    for (const former of formerDevices(statePath, device)) {
      const partition = historyPartition({ ...owner, deviceId: former });
      try {
        await ingest({ ...context, device: former, partition, senderActive: false });
      } catch {
        // What can't be read of the old journals is lost; what is stored isn't.
        assertCurrent();
      }
      takeOverSignals(context, partition);
      finishDeletions(statePath, former);
      await moveRecords(statePath, former, device, createPace(15, assertCurrent));
    }
    settled = `${statePath} ${device}`;
  };
}
