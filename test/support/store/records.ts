/*
 * Builds small records whose ids fit together: the conversation names the agent, the relationship
 * names conversation and artifact, and the timeline entry names all three of conversation,
 * relationship and artifact. Where a builder takes `changes`, they are spread last and only one
 * level deep, so a nested object replaces the default one whole. Each call returns a new object,
 * which a test may alter without touching another's.
 */
import type {
  AgentFields,
  Artifact,
  ConversationFields,
  DeliveryTarget,
  EventBody,
  RelationshipFields,
  TimelineFields,
} from '../../../app/lib/data-contracts/index.js';
import { artifactIdentity, type Provider } from '../../../app/lib/domain/artifacts/artifact-identity.js';
import { hash } from '../../../app/lib/domain/facts.js';

/* Small valid records that refer to each other; a test names only what it is about. */

export const device = 'device-1';
/**
 * Shared by agentTarget, relationshipRecord and timelineEntry; changing it in just one of them
 * breaks the link.
 */
export const bindingId = 'b'.repeat(32);
/**
 * eventRecord takes its id from here, so eventId('x') names the record that eventRecord('x')
 * builds.
 */
export const eventId = (name: string) => `event:v1:${hash(name)}`;

export function artifactRecord(provider: Provider = 'github', kind = 'pull_request', id = '7'): Artifact {
  // The identity comes from the application's own rules, so the id follows from provider, kind and
  // number and isn't set by hand.
  const { externalId, instance, native_id } = artifactIdentity(provider, kind, id);
  return { id: externalId, provider, instance, kind, native_id, title: 'Plan', url: '' };
}

/**
 * The session stands both in `target` and in `target_session_id`: a test that moves the target to
 * another session has to give both.
 */
export function agentTarget(changes: Partial<DeliveryTarget> = {}): DeliveryTarget {
  return {
    id: 'task-1',
    target_kind: 'agent',
    target_type: 'openclaw',
    status: 'pending',
    target: { session_id: 'session', agent_id: 'main' },
    target_session_id: 'session',
    relationship: { binding_id: bindingId, work_context: { runtime: 'codex' } },
    updated_at: 1000,
    last_error: '',
    ...changes,
  };
}

/**
 * The name goes into id, source event, alias, title and source, so two names give two separate
 * events. Replacing `id` through `changes` leaves the others as they are. The emoji in the text
 * takes two UTF-16 units but four bytes in UTF-8, so its length differs by how it is counted.
 */
export function eventRecord(name: string, changes: Partial<EventBody> = {}): EventBody {
  const artifact = artifactRecord();
  return {
    id: eventId(name),
    provider: 'github',
    object: { ...artifact, externalId: artifact.id },
    source_event_id: name,
    identity_kind: 'source_event',
    aliases: [`task-${name}`],
    title: `Comment ${name}`,
    text: 'Please check the plan 🙂',
    actor: 'ana',
    event_items: [{ line: 3, text: 'here' }],
    event_kind: 'comment',
    action: 'created',
    source_url: '',
    repo: 'team/plan',
    created_at: 1000,
    received_at: 2000,
    updated_at: 1000,
    observed_at: 3000,
    targets: [agentTarget()],
    source: { module: 'received_events', id: `task-${name}` },
    content_status: 'captured_external_feedback',
    capture_origin: 'source_commit',
    ...changes,
  };
}

export const agentRecord = (): AgentFields => ({
  id: 'a'.repeat(64),
  runtime: 'openclaw',
  instanceId: 'default',
  agent_ref: 'main',
  identity_kind: 'agent_identity',
  observed_at: 1000,
});

/**
 * The reference is the session that agentTarget delivers to.
 */
export const conversationRecord = (): ConversationFields => ({
  id: 'c'.repeat(64),
  agent_id: agentRecord().id,
  agent: 'main',
  runtime: 'openclaw',
  reference: 'session',
  host: null,
  instance: '',
  profile: '',
  context_status: 'not_collected',
});

export const relationshipRecord = (): RelationshipFields => ({
  id: bindingId,
  conversation_id: conversationRecord().id,
  artifact_id: artifactRecord().id,
  status: 'verified',
  error: '',
  created_at: 1000,
  updated_at: 1000,
  revision_status: 'not_collected',
});

/**
 * By default this is the entry of the binding itself, with no cause and no observation.
 */
export function timelineEntry(changes: Partial<TimelineFields> = {}): TimelineFields {
  return {
    id: `binding:${bindingId}`,
    conversation_id: conversationRecord().id,
    relationship_id: bindingId,
    artifact_id: artifactRecord().id,
    kind: 'association',
    node_type: 'artifact_reference',
    title: 'Plan',
    occurred_at: 1000,
    observed_at: 1000,
    source: { module: 'bindings', id: bindingId },
    caused_by: [],
    version_ref: null,
    content_status: 'not_collected',
    observation_id: null,
    projection_version: 2,
    ...changes,
  };
}
