/*
 * Turns bindings, observed events and reply evidence into one snapshot of conversations,
 * artifacts, relationships and timeline entries. Bindings come first, because events are matched
 * against them; events then collect the batches, whose reply evidence is read last. Entries gather
 * in one map under ids built from stable parts, so a later entry with the same id replaces the
 * earlier one but keeps its place in the order. Causes lead back from a reply through its
 * deliveries to the feedback.
 */
import type { ArtifactBinding } from '../../contracts/artifacts/artifact-bindings.js';
import type {
  ObservedEvent,
  ProjectRelationships,
  ReplyEvidence,
} from '../../contracts/artifacts/relationship-projection.js';
import type { ConversationIdentity, RelationshipSnapshot } from '../../contracts/artifacts/relationship-snapshot.js';
import type { ReplyManifest, ReplyOperation, ReplyReceipt } from '../../contracts/bridge.js';
import type { DeliveryTarget, TimelineFields } from '../../data-contracts/index.js';
import { digest, hash, str } from '../facts.js';
import { isHex } from '../ids.js';
import { artifact, safeURL } from './artifact-identity.js';
import { sameRuntimeConversation } from './runtime-conversation.js';

/**
 * The conversation that a binding belongs to. Its id is stored and compared everywhere:
 * what it is made of may never change.
 */
export function conversation({
  device_id,
  session_id,
  agent_id,
  work_context,
}: Pick<ArtifactBinding, 'device_id' | 'session_id' | 'agent_id' | 'work_context'>): ConversationIdentity {
  // A missing member counts as an empty string, so both give the same id. The session reference in
  // the work context is not read, which is why a new session with the same conversation reference
  // keeps its id.
  const { host = '', instanceId = '', profile = '', conversationRef } = work_context ?? {};
  const runtime = work_context?.runtime || 'openclaw';
  const reference = conversationRef || session_id;
  return {
    id: hash(['conversation:v1', device_id, runtime, host, instanceId, profile, reference, agent_id]),
    runtime,
    reference: str(reference),
    agent: str(agent_id),
    host: str(host),
    instance: str(instanceId),
    profile: str(profile),
    context_status: 'not_collected',
  };
}

type Place = Pick<TimelineFields, 'conversation_id' | 'relationship_id' | 'artifact_id'>;

interface Bound {
  binding: ArtifactBinding;
  place: Place;
}

/** What the entries of one delivery have in common. */
type Common = Place &
  Required<Pick<TimelineFields, 'event_id' | 'batch_id' | 'observation_id' | 'source_sequence' | 'observed_at'>>;

/**
 * The binding, place and common values are those of the first delivery seen in the batch; later
 * ones only add to the causes.
 */
interface Batch extends Bound {
  common: Common;
  /** The delivery entries that it was made of. */
  causes: Set<string>;
}

const fixed = { version_ref: null, projection_version: 2, content_status: 'not_collected' } as const;

export const projectRelationships: ProjectRelationships = ({
  records,
  events,
  evidence,
  device,
  observedAt = Date.now(),
}) => {
  const entries = new Map<string, TimelineFields>();
  const add = (entry: TimelineFields) => void entries.set(entry.id, entry);
  const own = records.filter((binding) => binding.device_id === device);
  const { bindings, ...found } = projectBindings(own, observedAt, add);
  const { batches, ...deliveries } = projectEvents(events, bindings, observedAt, add);
  let unavailable = deliveries.conflict;
  for (const [id, batch] of batches) {
    // Called before ||= is evaluated: within it, the call would be skipped after the first fault,
    // and the replies of later batches would be lost.
    const complete = projectReplies(id, batch, evidence.get(id), device, add);
    unavailable ||= !complete;
  }
  return {
    schema_version: 1,
    observed_at: observedAt,
    ...found,
    entries: [...entries.values()],
    obsoleteEntries: deliveries.obsoleteEntries,
    unmatched_events: deliveries.unmatched_events,
    warnings: unavailable ? ['reply_evidence_unavailable'] : [],
    coverage: {
      conversation_context: 'not_collected',
      artifact_revisions: 'not_collected',
      content_changes: 'not_collected',
    },
  };
};

type Add = (entry: TimelineFields) => void;

const bindingSteps = [
  ['verified', 'verified_at', '关联已确认'],
  ['disable_requested', 'disable_requested_at', '请求解除关联'],
  ['disabled', 'disabled_at', '关联已解除'],
] as const;

function projectBindings(records: readonly ArtifactBinding[], observedAt: number, add: Add) {
  const conversations = new Map<string, ConversationIdentity>();
  const artifacts = new Map<string, RelationshipSnapshot['artifacts'][number]>();
  const relationships: RelationshipSnapshot['relationships'] = [];
  const bindings = new Map<string, Bound>();
  for (const binding of records) {
    const { origin, object } = binding;
    const { id } = origin;
    const talk = conversation(binding);
    const made = artifact(object);
    const place = { conversation_id: talk.id, relationship_id: id, artifact_id: made.id };
    // Bindings of the same conversation or artifact write the same key, so each of these is listed
    // once, while every binding has its own relationship.
    conversations.set(talk.id, talk);
    artifacts.set(made.id, made);
    bindings.set(id, { binding, place });
    relationships.push({
      id,
      conversation_id: talk.id,
      artifact_id: made.id,
      // Bindings that ended are never projected.
      status: origin.status as 'pending' | 'verified' | 'needs_attention',
      error: str(origin.error),
      created_at: time(origin.created_at),
      updated_at: time(origin.updated_at),
      revision_status: 'not_collected',
    });
    const common = {
      ...place,
      ...fixed,
      observed_at: observedAt,
      observation_id: null,
      caused_by: [],
      source: { module: 'artifact_bindings', id },
    };
    add({
      ...common,
      id: `binding:${id}`,
      kind: 'association',
      node_type: 'artifact_reference',
      title: origin.created_at ? '登记产物关联' : '已有产物关联（原始时间未记录）',
      occurred_at: time(origin.created_at),
    });
    // A step without a valid time gets no entry, unlike the association, which is added even
    // undated. Created at 1000 and verified at 2000, a binding gets two entries.
    for (const [kind, member, title] of bindingSteps) {
      const at = time(origin[member]);
      if (at !== null) add({ ...common, id: `${kind}:${id}`, kind, node_type: kind, title, occurred_at: at });
    }
  }
  return {
    conversations: [...conversations.values()],
    artifacts: [...artifacts.values()],
    relationships,
    bindings,
  };
}

/**
 * Events have to come oldest first: the last one seen decides what a feedback entry says, and each
 * target is compared with the delivery before it.
 */
function projectEvents(
  events: readonly ObservedEvent[],
  bindings: ReadonlyMap<string, Bound>,
  observedAt: number,
  add: Add,
) {
  const batches = new Map<string, Batch>();
  const obsoleteEntries: RelationshipSnapshot['obsoleteEntries'] = [];
  /** The last delivery entry of each target. */
  const delivered = new Map<string, { id: string; target: DeliveryTarget }>();
  let unmatched_events = 0;
  let conflict = false;

  for (const event of events) {
    const observation_id = event.observation_id || null;
    let matched = false;
    for (const target of event.targets) {
      const bound = target.target_type === 'openclaw' && bindings.get(target.relationship?.binding_id ?? '');
      if (!bound || !belongs(bound.binding, event, target)) continue;
      matched = true;
      const { relationship_id } = bound.place;
      const common: Common = {
        conversation_id: bound.place.conversation_id,
        relationship_id,
        artifact_id: bound.place.artifact_id,
        event_id: event.id,
        batch_id: target.batch_id ?? null,
        observation_id,
        observed_at: event.observed_at || observedAt,
        source_sequence: event.source_sequence ?? null,
      };
      // The id leaves out the observation, so a later reading of the event overwrites the text and
      // title of this entry instead of adding another.
      const feedback = `event:${relationship_id}:${event.id}`;
      add(feedbackEntry(feedback, event, target, common));

      const key = `${relationship_id} ${event.id} ${target.id}`;
      const last = delivered.get(key);
      let delivery = `delivery:${relationship_id}:${target.id}:${deliverySuffix(event, target)}`;
      // Nothing new about this target: the earlier entry stays, and the id that this observation
      // would have made is reported as obsolete. After o1, an unchanged o2 leaves the entry ending
      // in o1. Equal ids are not reported, since that would name the entry that stays.
      if (last && isUnchanged(event, last.target, target)) {
        if (delivery !== last.id) obsoleteEntries.push({ id: delivery, relationship_id, observation_id });
        delivery = last.id;
      } else {
        add(deliveryEntry(delivery, feedback, target, common));
        delivered.set(key, { id: delivery, target });
      }

      // Without a batch id of 64 hex digits the delivery still stands, but no reply can be tied to
      // it.
      if (!isHex(target.batch_id, 64)) continue;
      let batch = batches.get(target.batch_id);
      if (!batch) batches.set(target.batch_id, (batch = { ...bound, common, causes: new Set() }));
      // A batch belongs to the binding that was first seen with it. A delivery of another binding
      // is kept out of its causes, and the conflict ends in the warning about reply evidence.
      if (batch.binding === bound.binding) batch.causes.add(delivery);
      else conflict = true;
    }
    // Counted once per event, whatever the number of its targets; an event without targets counts
    // too.
    if (!matched) unmatched_events++;
  }
  return { batches, obsoleteEntries, unmatched_events, conflict };
}

/**
 * The binding id alone is not enough: object, session, agent and runtime conversation must agree
 * as well.
 */
const belongs = (binding: ArtifactBinding, { object }: ObservedEvent, { target, relationship }: DeliveryTarget) =>
  object?.externalId === binding.object.externalId &&
  target?.session_id === binding.session_id &&
  target.agent_id === binding.agent_id &&
  sameRuntimeConversation(binding.work_context, relationship?.work_context);

/** Observations from before the change history share an entry while they say the same. */
function deliverySuffix({ observation_id, legacy_observation }: ObservedEvent, target: DeliveryTarget): string {
  if (observation_id && !legacy_observation) return observation_id;
  const { status, updated_at, last_error } = target;
  // null is kept apart, as null / 1000 would be 0. Other times are divided without rounding: 1500
  // becomes 1.5.
  return hash([status, updated_at === null ? null : updated_at / 1000, last_error]).slice(0, 24);
}

function isUnchanged(event: ObservedEvent, last: DeliveryTarget, target: DeliveryTarget): boolean {
  // A list, even an empty one, decides alone. Without it, only a derived observation can count as
  // unchanged, if its facts equal those of the last entry.
  if (event.changed_targets) return !event.changed_targets.includes(target.id);
  return event.capture_origin === 'derived_observation' && factsOf(last) === factsOf(target);
}

/**
 * The time of observation can differ between readings that otherwise say the same, so it must not
 * count.
 */
const factsOf = ({ observed_at: _observed, ...facts }: DeliveryTarget) => digest(facts);

/* Spreading first would make these, the most of all entries, eight times slower to build. */

function feedbackEntry(id: string, event: ObservedEvent, target: DeliveryTarget, common: Common): TimelineFields {
  const { text, event_items = [] } = event;
  const captured = text || event_items.some((item) => item.text);
  return {
    id,
    kind: 'feedback',
    node_type: 'feedback',
    source: { module: 'history', id: target.id },
    caused_by: [],
    title: event.title || '外部反馈',
    actor: event.actor,
    source_url: safeURL(event.source_url),
    occurred_at: time(event.created_at),
    received_at: time(event.received_at),
    text,
    event_items,
    version_ref: null,
    projection_version: 2,
    content_status: captured ? 'captured_external_feedback' : 'reference_only',
    ...common,
  };
}

function deliveryEntry(id: string, feedback: string, target: DeliveryTarget, common: Common): TimelineFields {
  return {
    id,
    kind: 'delivery',
    node_type: 'delivery',
    source: { module: 'history', id: target.id },
    caused_by: [feedback],
    title: '原对话处理状态',
    status: target.status,
    error: target.last_error,
    occurred_at: time(target.updated_at),
    version_ref: null,
    projection_version: 2,
    content_status: 'not_collected',
    ...common,
  };
}

/** False: the evidence can't be read, or contradicts the binding. Replies before the fault still count. */
function projectReplies(
  id: string,
  { binding, common, causes }: Batch,
  evidence: ReplyEvidence | undefined,
  device: string,
  add: Add,
): boolean {
  // Unreadable evidence is a fault, but absent evidence, or a manifest without its receipt, is
  // not: there is just nothing to add.
  if (evidence?.error) return false;
  if (!evidence?.manifest || !evidence.receipt) return true;
  const manifest = evidence.manifest as Partial<ReplyManifest>;
  const receipt = evidence.receipt as Partial<ReplyReceipt>;
  const { operations } = receipt;
  const agrees =
    manifest.batch_id === id &&
    receipt.batch_id === id &&
    manifest.device_id === device &&
    manifest.object?.externalId === binding.object.externalId &&
    manifest.session_id === binding.session_id &&
    manifest.agent_id === binding.agent_id &&
    sameRuntimeConversation(binding.work_context, manifest.work_context);
  if (!agrees || typeof operations !== 'object' || operations === null || Array.isArray(operations)) return false;

  const shared = { ...common, ...fixed, source: { module: 'reply_receipts', id }, caused_by: [...causes] };
  // Object.values lists integer keys first in ascending order, then the others as inserted. This
  // decides which replies are kept when one is faulty.
  for (const operation of Object.values(operations) as (Partial<ReplyOperation> | null)[]) {
    const { status } = operation ?? {};
    // Returning here keeps the entries already added but skips the rest of the batch, including
    // its completion entry.
    if (!isHex(operation?.id, 32) || (status !== 'pending' && status !== 'confirmed')) return false;
    const { id: name, confirmed_at, created_at, native_id, parent_id } = operation as ReplyOperation;
    // The status is part of the id, so a pending reply that is later confirmed gets a different
    // id. Without a confirmation time, the creation time is used.
    add({
      ...shared,
      id: `reply:${id}:${name}:${status}`,
      kind: 'reply',
      node_type: 'reply',
      title: status === 'confirmed' ? '平台回帖已核验' : '平台回帖结果待确认',
      occurred_at: time(confirmed_at || created_at),
      status,
      native_id: str(native_id),
      parent_id: str(parent_id),
    });
  }
  // Just the boolean true counts; otherwise the batch has its replies and no completion entry.
  if (receipt.complete === true) {
    const kind = 'reply_complete';
    const occurred_at = time(receipt.completed_at);
    add({ ...shared, id: `${kind}:${id}`, kind, node_type: kind, title: '本批回帖登记已结束', occurred_at });
  }
  return true;
}

/** A time as far as it is one. */
const time = (value: unknown): number | null =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : null;

export { artifact };
