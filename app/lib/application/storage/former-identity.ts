import type { DomainContext } from '../../contracts/domain-context.js';
import { historyPartition } from '../../domain/account/account-scope.js';
import { createPace } from '../../host/pace.js';
import { formerDevices, moveRecords } from '../../repositories/storage/former-devices.js';

interface Dependencies {
  ingest: (context: DomainContext) => Promise<unknown>;
  /** Adds the saved signals of one journal partition to those of the context's. */
  takeOverSignals: (context: DomainContext, partition: string) => void;
}

/**
 * After a lost keyring or a revoked route this computer has another device id. What it knew under the earlier one
 * comes along; then the earlier journals are left alone.
 */
export function createFormerIdentity({ ingest, takeOverSignals }: Dependencies) {
  let settled = '';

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
      await moveRecords(statePath, former, device, createPace(15, assertCurrent));
    }
    settled = `${statePath} ${device}`;
  };
}
