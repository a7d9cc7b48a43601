/*
 * Joins the application's SQLite repositories and its real relationship projection into one set of
 * dependencies, from which an ingestion is made. A clock is handed on only if the caller gives
 * one; otherwise the member `now` is absent, not undefined.
 */
import { createDomainIngestion } from '../../../app/lib/application/storage/ingestion/domain-ingestion.js';
import { projectRelationships } from '../../../app/lib/domain/artifacts/relationship-projection.js';
import { agentsRepository } from '../../../app/lib/repositories/agents-sqlite.js';
import { createArtifactRouting } from '../../../app/lib/repositories/artifacts/artifact-routing.js';
import * as artifactBindings from '../../../app/lib/repositories/artifacts/artifact-store.js';
import { eventsRepository } from '../../../app/lib/repositories/events/events-sqlite.js';
import { createRelationsRepository } from '../../../app/lib/repositories/relations/relations-sqlite.js';

/**
 * The ingestion and whoever imports this work with the same repository object.
 */
export const relationsRepository = createRelationsRepository(artifactBindings);

export const stores = {
  eventsStore: eventsRepository,
  agentsStore: agentsRepository,
  relationsStore: relationsRepository,
  bindingsStore: createArtifactRouting(artifactBindings),
  project: projectRelationships,
  // Drops what is logged.
  log: async () => {},
};

/** A process's own ingestion, on real files. */
export const startIngestion = (now?: () => number) => createDomainIngestion({ ...stores, ...(now && { now }) });
