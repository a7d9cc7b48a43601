import type { RequestHandlers } from '../bridge/registry.js';
import * as standIn from '../stand-ins/index.js';
import type { Accounts } from './accounts.js';
import type { Ground } from './ground.js';
import type { Storage } from './storage.js';

interface Needs {
  ground: Ground;
  accounts: Accounts;
  storage: Storage;
}

/** What agents made, the conversations that made it, and the feedback on it. */
export function composeArtifacts(_needs: Needs) {
  const artifacts = standIn.createArtifactService();
  const relationships = standIn.createRelationshipService();

  return {
    artifacts,
    project: standIn.projectRelationships,
    recoverDeletions: standIn.recoverRelationshipDeletions,
    syncDeletions: standIn.syncArtifactDeletions,
    /** Asks the service about bindings whose outcome is unknown. */
    maintainBindings: standIn.createBindingMaintenance(),
    queryEvents: standIn.queryEventsEndpoint,
    requests: {
      register: artifacts.register,
      relationships: relationships.execute,
    } satisfies Partial<RequestHandlers>,
  };
}

export type Artifacts = ReturnType<typeof composeArtifacts>;
