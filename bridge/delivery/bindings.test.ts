import { expect, test } from 'vitest';
import { spoilJSON } from '../../test/support/store/damage.js';
import { saveBindings, testBinding } from '../../test/support/store/bindings.js';
import { device } from '../../test/support/store/records.js';
import { temporaryFolder } from '../../test/support/temporary.js';
import { artifactDatabaseFile, listArtifactDeletions } from '../../app/lib/repositories/artifacts/artifact-store.js';
import { replaceDamagedBindings } from '../../app/lib/repositories/artifacts/damaged-bindings.js';
import type { Assignment } from '../configuration.js';
import type { Batch } from '../store/records.js';
import { bindingOf } from './bindings.js';

test('only what the user has unlinked is called so: agents may link again what a new history left behind', () => {
  const statePath = `${temporaryFolder()}/bridge.json.state`;
  const [unlinked, damaged] = [testBinding(1), testBinding(2)];
  saveBindings(statePath, [unlinked, damaged, unlinked.origin.id]);
  spoilJSON(artifactDatabaseFile(statePath), `"id":"${damaged.origin.id}"`);
  const { identity_version: _, externalId, ...object } = damaged.object;
  replaceDamagedBindings(statePath, () => [{ id: damaged.origin.id, device, artifact: { ...object, id: externalId } }]);
  expect(listArtifactDeletions(statePath, device)).toHaveLength(2);

  const find =
    (binding_id: string, { object }: typeof damaged) =>
    () =>
      bindingOf(
        { statePath, configuration: { device_id: device } } as Assignment,
        { binding_id, artifact: object.externalId } as Batch,
      );
  expect(find(unlinked.origin.id, unlinked)).toThrow('relationship_deleted');
  expect(find(damaged.origin.id, damaged)).toThrow('artifact_local_binding_missing');
  // The same artifact, linked anew and then unlinked.
  saveBindings(statePath, [{ ...damaged, origin: { ...damaged.origin, id: 'f'.repeat(32) } }, 'f'.repeat(32)]);
  expect(find(damaged.origin.id, damaged)).toThrow('relationship_deleted');
});
