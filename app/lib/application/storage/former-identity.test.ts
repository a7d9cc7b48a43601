/*
 * Brings the records of one device id over to another on the test stores. Two bindings are
 * ingested under the first id and the deletion of one is begun there, so the move meets a deletion
 * that is still open.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveBindings, testBinding } from '../../../../test/support/store/bindings.js';
import { relationsRepository, startIngestion, stores } from '../../../../test/support/store/ingestion.js';
import { partition } from '../../../../test/support/store/journal.js';
import { device } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { DomainContext } from '../../contracts/domain-context.js';
import { readDomain } from '../../repositories/storage/index.js';
import { createFormerIdentity } from './former-identity.js';

test('what was being deleted when the identity was lost does not come back', async () => {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  const [deleted, kept] = [testBinding(0), testBinding(1)];
  saveBindings(statePath, [deleted, kept]);
  await startIngestion()({ statePath, device, partition });
  stores.bindingsStore.begin(statePath, device, deleted.origin.id);

  const bringAlong = createFormerIdentity({
    // A failing ingest must not end the move: the error is passed over while the context is
    // current, and deletions and stored records are still dealt with.
    ingest: () => Promise.reject(new Error('the old journals are damaged')),
    takeOverSignals() {},
    bindings: stores.bindingsStore,
    relations: relationsRepository,
  });
  const owner = { baseURL: 'https://a.b', spaceId: 's', deviceId: 'device-2' };
  await bringAlong({ statePath, device: 'device-2', owner, assertCurrent() {} } as DomainContext);
  // The purge has to come before the move, or the deleted binding would turn up here under the new
  // id.
  const ids = readDomain(statePath, 'relations', 'relationships', 'device-2').map(({ id }) => id);
  expect(ids).toEqual([kept.origin.id]);
});
