/*
 * Runs `bindingOf` against a store on disk to see which failure it picks when a binding can't be
 * read. One binding is unlinked, another is damaged and then replaced, and only the first may be
 * reported as `relationship_deleted`. The steps build on each other: the last one changes the
 * answer for the damaged binding.
 */
import { expect, test } from 'vitest';
import { artifactDatabaseFile, listArtifactDeletions } from '../../app/lib/repositories/artifacts/artifact-store.js';
import { replaceDamagedBindings } from '../../app/lib/repositories/artifacts/damaged-bindings.js';
import { saveBindings, testBinding } from '../../test/support/store/bindings.js';
import { spoilJSON } from '../../test/support/store/damage.js';
import { device } from '../../test/support/store/records.js';
import { temporaryFolder } from '../../test/support/temporary.js';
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
  // Both leave a deletion behind, so this list alone can't tell the two cases apart.
  expect(listArtifactDeletions(statePath, device)).toHaveLength(2);

  const assignment = { statePath, configuration: { device_id: device } } as Assignment;
  const find = ({ origin, object }: typeof damaged) => {
    bindingOf(assignment, { binding_id: origin.id, artifact: object.externalId } as Batch);
  };
  expect(() => find(unlinked)).toThrow('relationship_deleted');
  expect(() => find(damaged)).toThrow('artifact_local_binding_missing');
  // The artifact is linked under a new id and unlinked again. The lookup below still uses the old
  // id, so the answer depends on the artifact too.
  const linkedAgain = testBinding(2, { id: 'f'.repeat(32) });
  saveBindings(statePath, [linkedAgain, linkedAgain.origin.id]);
  expect(() => find(damaged)).toThrow('relationship_deleted');
});
