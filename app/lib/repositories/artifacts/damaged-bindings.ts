import { existsSync } from 'node:fs';
import type { Artifact } from '../../data-contracts/index.js';
import { isSound, renew } from '../storage/mending.js';
import { statement } from '../storage/sqlite.js';
import { artifactDatabaseFile, bindingContents } from './artifact-database.js';
import { endingRequest } from './artifact-store.js';

/** What a relationship tells of its binding. */
export interface KnownBinding {
  id: string;
  device: string;
  artifact: Artifact;
}

export function bindingsAreDamaged(statePath: string): boolean {
  const file = artifactDatabaseFile(statePath);
  try {
    return existsSync(file) && !isSound(file, bindingContents);
  } catch {
    // Whoever works with them says what else is wrong.
    return false;
  }
}

/**
 * Those that can't be read any more are ended at the service. Their artifacts aren't revoked here: agents may bind
 * them again.
 */
export function replaceDamagedBindings(statePath: string, known: () => readonly KnownBinding[]): void {
  if (!bindingsAreDamaged(statePath)) return;
  renew(artifactDatabaseFile(statePath), bindingContents, (db) => {
    const end = `INSERT INTO artifact_deletions (binding_id, device_id, object_key, request, local_complete)
      SELECT :id, :device, :key, :request, 1 WHERE NOT EXISTS (SELECT 1 FROM artifact_bindings WHERE binding_id = :id)
      ON CONFLICT DO NOTHING`;
    for (const { id, device, artifact } of known()) {
      const { id: key, ...object } = artifact;
      const request = endingRequest({ object: { ...object, externalId: key, identity_version: 1 }, origin: { id } });
      statement(db, end).run({ id, device, key, request });
    }
  });
}
