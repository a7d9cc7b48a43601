/*
 * Declares the model 2 shape of each table and checks records against it. Small declarations are
 * combined into `dataContracts`; `validateRecord` tests a record's shape first and then the rules
 * that span several members: scope, artifact identity, targets, digest and timeline status. The
 * check functions are exported so that a later layer can run them behind a wider shape. Records
 * are prepared by `normalizeTarget`, `eventDigest` and `envelopeRecord`, and the digest has to be
 * taken once the event has its final content, since validation computes it again.
 */
import { Failure } from '../contracts/failure.js';
import { verifyArtifactIdentity } from '../domain/artifacts/artifact-identity.js';
import { canonicalText, digest, str } from '../domain/facts.js';
import { breach, type Declaration } from './declaration.js';
import type { Envelope, EventBody, EventItem, Scope } from './records.js';

/*
 * Model 2, released: every store names these declarations by their checksum. Never edit them.
 * What is new comes as a layer with a migration step of its own: docs/code.md tells how.
 */

const text: Declaration = { type: 'string', maxLength: 16384 };
const longText: Declaration = { type: 'string', maxLength: 16777216 };
const id: Declaration = { type: 'string', minLength: 1, maxLength: 2048 };
/**
 * Null stands for "none"; an empty string is refused, so there is just one way to say it.
 */
const nullableId: Declaration = { type: ['string', 'null'], minLength: 1, maxLength: 2048 };
const integer: Declaration = { type: 'integer' };
const count: Declaration = { type: 'integer', minimum: 0 };
const positive: Declaration = { type: 'integer', minimum: 1 };
const positiveOrNull: Declaration = { type: ['integer', 'null'], minimum: 1 };
const time: Declaration = { type: ['integer', 'null'], minimum: 0 };
const boolean: Declaration = { type: 'boolean' };
const sha256: Declaration = { type: 'string', pattern: '^[a-f0-9]{64}$' };
const exactly = (value: string | number | null): Declaration => ({ const: value });
const oneOf = (...values: string[]): Declaration => ({ enum: values });
const list = (items: Declaration): Declaration => ({ type: 'array', items });

/** Members are required unless they are named as optional. */
function record(members: Record<string, Declaration>, optional: readonly string[] = []): Declaration {
  // A name in `optional` that isn't a member has no effect, so a misspelt one leaves its member
  // required.
  const required = Object.keys(members).filter((name) => !optional.includes(name));
  return { type: 'object', required, properties: members };
}

/**
 * Passing every name as optional leaves `required` empty, so an empty object fits.
 */
const optionalRecord = (members: Record<string, Declaration>) => record(members, Object.keys(members));

/**
 * The single source for the `TargetStatus` type, the target declaration, the status check of
 * timeline deliveries and the folding in `normalizeTarget`.
 */
export const targetStatuses = [
  'pending',
  'running',
  'done',
  'failed',
  'skipped',
  'uncertain',
  'sent',
  'unknown',
] as const;

/**
 * Narrower than the `Runtime` type. Records with a newer runtime reach this check with a
 * substituted name.
 */
const runtime = oneOf('openclaw', 'claude-code', 'codex', 'hermes');
const provider = oneOf('github', 'gitlab', 'gitee', 'feishu', 'lark', 'notion');
const contentStatus = oneOf('not_collected', 'reference_only', 'captured_external_feedback');
const captureOrigin = oneOf('source_commit', 'legacy_snapshot', 'recovery_snapshot', 'derived_observation');

/**
 * `satisfies` makes the compiler refuse a member that is missing here or unknown to `Envelope`,
 * while the precise type of each declaration is kept.
 */
const envelope = {
  model_version: exactly(2),
  namespace_id: id,
  origin_device_id: id,
  identity_version: exactly(1),
  record_revision: positive,
  time_unit: exactly('unix_ms'),
} satisfies Record<keyof Envelope, Declaration>;

const source = record({ module: id, id });

const workContext = record(
  { runtime, host: text, instanceId: text, profile: text, conversationRef: text, sessionRef: text },
  ['host', 'instanceId', 'profile', 'conversationRef', 'sessionRef'],
);

/**
 * Shared by the artifacts table and the `object` of an event, which adds `externalId`. That is why
 * `checkArtifact` can serve both.
 */
const artifactMembers = { id, provider, instance: text, kind: id, native_id: id, title: text, url: text };

const itemMembers = {
  title: text,
  kind: text,
  action: text,
  actor: text,
  text: longText,
  source_url: text,
  path: text,
  line: integer,
  side: text,
  version: text,
  comment_id: text,
  review_id: text,
  reply_id: text,
  page_id: text,
  discussion_id: text,
} satisfies Record<keyof EventItem, Declaration>;
export const itemSchema = optionalRecord(itemMembers);

/**
 * Kept apart from the required members so that its keys can serve as the list of optional names
 * below; a member added here is optional without further steps.
 */
const optionalTargetMembers = {
  source_status: text,
  target: record({ session_id: text, agent_id: text }),
  target_session_id: text,
  relationship: record({ binding_id: text, work_context: workContext }, ['work_context']),
  batch_id: id,
  created_at: time,
  received_at: time,
  execution_started_at: time,
  observed_at: time,
  wait_reason: text,
  skip_reason: text,
  failure_cause: text,
  exit_code: integer,
  duration_ms: count,
  permission_tools: list(text),
  notification_event: id,
  notification_destination: id,
  destination_name: text,
};

export const targetSchema = record(
  {
    id,
    target_kind: oneOf('agent', 'notification'),
    target_type: id,
    status: oneOf(...targetStatuses),
    updated_at: time,
    last_error: text,
    ...optionalTargetMembers,
  },
  Object.keys(optionalTargetMembers),
);

/**
 * Used for the events table, for the event inside an observation, and for the names that
 * `eventBody` and `eventDigest` copy. A new member would therefore also enter the digest of events
 * that carry it.
 */
const eventMembers = {
  id,
  provider,
  object: record({ ...artifactMembers, externalId: id }),
  source_event_id: text,
  identity_kind: oneOf('source_event', 'dispatch'),
  aliases: list(id),
  title: text,
  text: longText,
  actor: text,
  event_items: list(itemSchema),
  event_kind: text,
  action: text,
  source_url: text,
  repo: text,
  pr_number: text,
  created_at: time,
  received_at: time,
  updated_at: time,
  observed_at: time,
  targets: list(targetSchema),
  batch_id: id,
  source,
  content_status: contentStatus,
  capture_origin: captureOrigin,
  handling: text,
  notification_error: oneOf('invalid_notification_journal'),
} satisfies Record<keyof EventBody, Declaration>;
/**
 * Both uses of `eventMembers` take this list, so an event is held to the same rules alone and
 * inside an observation.
 */
const optionalEventMembers = ['object', 'pr_number', 'batch_id', 'handling', 'notification_error'];

const timelineKinds = ['verified', 'feedback', 'delivery', 'reply', 'reply_complete', 'disable_requested', 'disabled'];

export const dataContracts = {
  agents: record(
    {
      ...envelope,
      id,
      runtime,
      instanceId: id,
      agent_ref: text,
      identity_kind: oneOf('instance_observation', 'agent_identity'),
      observed_at: time,
      profile: text,
      enabled: boolean,
      installed: boolean,
      ready: boolean,
      sessions: count,
      issue: text,
      version: text,
    },
    ['profile', 'enabled', 'installed', 'ready', 'sessions', 'issue', 'version'],
  ),
  conversations: record({
    ...envelope,
    id,
    agent_id: id,
    agent: text,
    runtime,
    reference: id,
    host: { type: ['string', 'null'], maxLength: 16384 },
    instance: text,
    profile: text,
    context_status: exactly('not_collected'),
  }),
  events: record({ ...envelope, ...eventMembers }, optionalEventMembers),
  event_observations: record({
    ...envelope,
    id,
    event_id: id,
    recorded_at: time,
    source_commit_id: id,
    sequence: positiveOrNull,
    occurrence_kind: captureOrigin,
    content_digest: sha256,
    event: record(eventMembers, optionalEventMembers),
  }),
  artifacts: record({ ...envelope, ...artifactMembers }),
  relationships: record(
    {
      ...envelope,
      id,
      conversation_id: id,
      artifact_id: id,
      status: oneOf('verified', 'pending', 'needs_attention', 'unknown'),
      source_status: text,
      error: text,
      created_at: time,
      updated_at: time,
      revision_status: exactly('not_collected'),
    },
    ['source_status'],
  ),
  timeline_entries: record(
    {
      ...envelope,
      id,
      conversation_id: id,
      relationship_id: id,
      artifact_id: id,
      kind: oneOf('association', ...timelineKinds),
      node_type: oneOf('artifact_reference', ...timelineKinds),
      title: text,
      actor: text,
      source_url: text,
      occurred_at: time,
      received_at: time,
      observed_at: time,
      source,
      caused_by: list(id),
      event_id: id,
      batch_id: nullableId,
      text: longText,
      event_items: list(itemSchema),
      status: text,
      error: text,
      native_id: text,
      parent_id: text,
      version_ref: exactly(null),
      content_status: contentStatus,
      observation_id: nullableId,
      source_sequence: positiveOrNull,
      projection_version: exactly(2),
      legacy_projection: boolean,
    },
    [
      'actor',
      'source_url',
      'received_at',
      'event_id',
      'batch_id',
      'text',
      'event_items',
      'status',
      'error',
      'native_id',
      'parent_id',
      'source_sequence',
      'legacy_projection',
    ],
  ),
  metadata: record(
    {
      id: exactly('state'),
      schema_version: exactly(2),
      revision: count,
      observed_at: time,
      enabled_at: time,
      initialized: boolean,
      imported: count,
      skipped: count,
      pending: count,
      observation_sequence: count,
      projection_revision: count,
      unmatched_events: count,
      skip_reasons: { type: 'object', additionalProperties: count },
      coverage: optionalRecord({
        conversation_context: text,
        artifact_revisions: text,
        content_changes: text,
        state_history: text,
      }),
      warnings: list(text),
    },
    [
      'observed_at',
      'enabled_at',
      'initialized',
      'imported',
      'skipped',
      'pending',
      'observation_sequence',
      'projection_revision',
      'unmatched_events',
      'skip_reasons',
      'coverage',
      'warnings',
    ],
  ),
} satisfies Record<string, Declaration>;

/** What the checksum of the baseline migration covers. */
export const contractText = canonicalText(dataContracts);

/**
 * Returns the same value it was given, unchanged, or throws at the first rule that fails. The
 * shape check has to come first: the later checks read nested members such as `event.targets`
 * without testing that they exist.
 */
export function validateRecord<Value>(table: string, value: Value, scope: Scope): Value {
  // Looks at own members only, so an inherited name such as "toString" isn't taken for a table.
  if (!Object.hasOwn(dataContracts, table)) throw new Failure('domain_invalid_table');
  checkDeclaration(table, value, dataContracts[table as keyof typeof dataContracts]);
  // Metadata carries no envelope, so it has no namespace or device to compare with the scope.
  if (table === 'metadata') return value;
  const stored = value as any;
  checkScope(stored, scope);
  const event = eventOf(table, stored);
  // An event may lack an `object`; then there is no identity to check.
  const artifact = table === 'artifacts' ? stored : event?.object;
  if (artifact) checkArtifact(artifact);
  if (event) checkTargets(event);
  if (table === 'event_observations') checkObservation(stored);
  if (table === 'timeline_entries') checkTimelineStatus(stored);
  return value;
}

export function checkDeclaration(table: string, value: unknown, declared: Declaration): void {
  // `breach` gives null for a value that fits. Otherwise its path is appended to the table name in
  // the failure code.
  const path = breach(value, declared);
  if (path !== null) throw new Failure(`domain_invalid_record:${table}${path}`);
}

/**
 * Compares `origin_device_id` with the scope's `device`: the two names differ but mean the same
 * value.
 */
export function checkScope(stored: any, scope: Scope): void {
  if (stored.namespace_id !== scope.namespace_id || stored.origin_device_id !== scope.device) {
    throw new Failure('domain_scope_mismatch');
  }
}

/** The event that a record is or holds. */
export function eventOf(table: string, value: any): any {
  if (table === 'events') return value;
  return table === 'event_observations' ? value?.event : undefined;
}

/**
 * The id must be the one that follows from provider, instance, kind and native id; title and url
 * play no part and may change freely. An `externalId` is compared only where present, because rows
 * of the artifacts table have none.
 */
export function checkArtifact(artifact: any): void {
  const { id, provider, instance, kind, native_id } = artifact;
  const identity = { identity_version: 1, provider, instance, kind, native_id, externalId: id };
  const { externalId } = verifyArtifactIdentity(identity);
  if (externalId !== id || (artifact.externalId !== undefined && artifact.externalId !== id)) {
    throw new Failure('domain_invalid_record:artifact_identity');
  }
}

/**
 * An agent target needs its session, its relationship and matching session ids:
 * `target.session_id` "s1" beside `target_session_id` "s2" is refused. The notification rule
 * applies only when `notification_event` is non-empty, so a notification target without one may
 * keep a relationship. An empty list passes.
 */
export function checkTargets(event: any): void {
  for (const target of event.targets) {
    if (target.target_kind === 'agent') {
      if (!target.target || !target.relationship || target.target_session_id !== target.target.session_id) {
        throw new Failure('domain_invalid_record:agent_target');
      }
    } else if (target.notification_event && (!target.notification_destination || target.relationship)) {
      throw new Failure('domain_invalid_record:notification_target');
    }
  }
}

/**
 * Ties the wrapper to its content: the observation must name the event it holds, and the digest is
 * computed afresh rather than taken on its word.
 */
export function checkObservation(observation: any): void {
  if (observation.event_id !== observation.event.id || observation.content_digest !== eventDigest(observation.event)) {
    throw new Failure('domain_invalid_record:observation_digest');
  }
}

function checkTimelineStatus({ kind, status }: any): void {
  // Deliveries take the target statuses and replies only "pending" or "confirmed". For these two
  // kinds a missing status fails as well, since undefined is in neither list. Null means that the
  // kind has no rule, and its status may be any text or absent.
  const allowed =
    kind === 'delivery' ? (targetStatuses as readonly unknown[]) : kind === 'reply' ? ['pending', 'confirmed'] : null;
  if (allowed && !allowed.includes(status)) throw new Failure('domain_invalid_record:timeline_status');
}

const eventNames = Object.keys(eventMembers);

/** The event without its envelope and whatever else it carries. */
export function eventBody(event: any): any {
  const body: Record<string, unknown> = {};
  for (const name of eventNames) {
    // Drops members that are explicitly undefined but keeps null, which is a valid value for an
    // unknown time.
    if (Object.hasOwn(event, name) && event[name] !== undefined) body[name] = event[name];
  }
  return body;
}

/** In the order in which the digest takes them. */
const digestNames = eventNames.filter((name) => name !== 'observed_at' && name !== 'capture_origin').sort();

/** Equal for the same content and deliveries, whenever they were captured. */
export function eventDigest(event: any): string {
  const content: Record<string, unknown> = {};
  // Skips absent members, so an event without `pr_number` has no trace of it in the digest.
  for (const name of digestNames) if (Object.hasOwn(event, name)) content[name] = event[name];
  // Replaces the list that the loop copied with targets lacking their own `observed_at`. The rest
  // pattern builds new objects, so the event itself isn't changed. Two captures that differ only
  // in observation times get equal digests, while a target going from "pending" to "done" changes
  // the digest.
  content.targets = event.targets.map(({ observed_at: _observed, ...target }: any) => target);
  return digest(content);
}

/**
 * The value is spread last, so a record that already has `record_revision` 4 keeps it even when 5
 * is passed. Nothing is validated here.
 */
export function envelopeRecord(table: string, value: any, scope: Scope, revision = 1): any {
  // Here the order is the reverse: version 2 replaces whatever `schema_version` the value had.
  if (table === 'metadata') return { ...value, schema_version: 2 };
  return {
    model_version: 2,
    namespace_id: scope.namespace_id,
    origin_device_id: scope.device,
    identity_version: 1,
    record_revision: revision,
    time_unit: 'unix_ms',
    ...value,
  };
}

/**
 * Returns a new object and leaves the given target alone. A target of type "openclaw" with status
 * "done" and no notification event becomes an agent target and keeps its status. One of type
 * "codex" with status "queued" becomes a notification target with status "unknown", and "queued"
 * goes into `source_status`.
 */
export function normalizeTarget(target: any): any {
  // A notification event outweighs the type, so even an "openclaw" target that has one counts as a
  // notification.
  const notification = Boolean(target.notification_event) || target.target_type !== 'openclaw';
  const normal = { ...target, target_kind: notification ? 'notification' : 'agent' };
  if ((targetStatuses as readonly unknown[]).includes(target.status)) return normal;
  // A missing, null or empty status is recorded as an empty source status.
  return { ...normal, source_status: str(target.status || ''), status: 'unknown' };
}
