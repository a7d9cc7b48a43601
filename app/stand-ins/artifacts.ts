/*
 * Splits the artifact features in two: what a request asks for rejects with `not_available_yet`,
 * while background work resolves without doing anything. The projection is a real answer with
 * empty lists, its coverage marked `not_collected`.
 */
import type { ProjectRelationships } from '../lib/contracts/artifacts/relationship-projection.js';
import { nothingAsync, notYet } from './not-yet.js';

/** Bindings of artifacts to conversations, relationships and the event query. */

export const createArtifactService = () => ({ origin: notYet, reply: notYet, register: notYet });
export const createRelationshipService = () => ({ execute: notYet });
/**
 * The factory hands back the function itself, not an object with methods, so its result is called
 * directly.
 */
export const createBindingMaintenance = () => nothingAsync;
export const queryEventsEndpoint = notYet;
export const recoverRelationshipDeletions = nothingAsync;
export const syncArtifactDeletions = nothingAsync;

/** Nothing is bound, so nothing relates. */
export const projectRelationships: ProjectRelationships = ({ observedAt = Date.now() }) => ({
  schema_version: 1,
  observed_at: observedAt,
  conversations: [],
  artifacts: [],
  relationships: [],
  entries: [],
  obsoleteEntries: [],
  unmatched_events: 0,
  warnings: [],
  coverage: {
    conversation_context: 'not_collected',
    artifact_revisions: 'not_collected',
    content_changes: 'not_collected',
  },
});
