import { createDomainIngestion } from '../../../app/lib/application/storage/ingestion/domain-ingestion.js';
import { agentsRepository } from '../../../app/lib/repositories/agents-sqlite.js';
import { createArtifactRouting } from '../../../app/lib/repositories/artifacts/artifact-routing.js';
import { eventsRepository } from '../../../app/lib/repositories/events/events-sqlite.js';
import { createRelationsRepository } from '../../../app/lib/repositories/relations/relations-sqlite.js';
import type { ArtifactBindingStore } from '../../../app/lib/contracts/artifacts/artifact-bindings.js';
import { testBindings } from './bindings.js';
import { projectForTest } from './projection.js';

export const relationsRepository = createRelationsRepository(testBindings);
export const bindingsStore = createArtifactRouting(testBindings as ArtifactBindingStore);

export const stores = {
  eventsStore: eventsRepository,
  agentsStore: agentsRepository,
  relationsStore: relationsRepository,
  bindingsStore,
  project: projectForTest,
};

/** A process's own ingestion, on real files. */
export const startIngestion = (now?: () => number) => createDomainIngestion({ ...stores, ...(now && { now }) });
