import type { ArtifactBindingStore } from '../../contracts/artifacts/artifact-bindings.js';

export type ArtifactRouting = ReturnType<typeof createArtifactRouting>;

/** The part of the binding store that the data store and the deletion of relationships work with. */
export function createArtifactRouting(store: ArtifactBindingStore) {
  return {
    list: store.listManagedArtifactBindings,
    find: store.readArtifactBindingByID,
    deletions: store.listArtifactDeletions,
    begin: store.beginArtifactDeletion,
    beginMany: store.beginArtifactDeletions,
    finish: store.finishArtifactDeletion,
  };
}
