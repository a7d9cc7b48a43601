/*
 * Checks which records `validateRecord` accepts and how it names the place or rule that a refused
 * one breaks. Fixtures are built as bodies, wrapped by `envelopeRecord` in one shared scope, and
 * then checked against that same scope. The later tests cover the helpers around it: what an event
 * digest depends on, how a target's status is normalized, and how a first-version event is
 * converted.
 */
import { expect, test } from 'vitest';
import {
  agentRecord,
  agentTarget,
  artifactRecord,
  conversationRecord,
  device,
  eventRecord,
  timelineEntry,
} from '../../../test/support/store/records.js';
import { agents } from '../domain/runtimes/agents.js';
import { envelopeRecord, eventDigest, normalizeTarget, upgradeV1, validateRecord, type EventBody } from './index.js';
import type { Runtime } from './records.js';

const scope = { namespace_id: 'local:1', device };
const stored = (table: any, value: any): any => envelopeRecord(table, value, scope);
const check = (table: string, value: unknown) => validateRecord(table, value, scope);

/**
 * The digest is taken from the very event that is stored, so the two agree. A case that needs a
 * mismatch overwrites `content_digest` afterwards.
 */
function observationOf(event: EventBody) {
  return stored('event_observations', {
    id: 'observation:v2:1',
    event_id: event.id,
    recorded_at: 1,
    source_commit_id: 'feed/1',
    sequence: 1,
    occurrence_kind: 'source_commit',
    content_digest: eventDigest(event),
    event,
  });
}

const event = (changes: object) => stored('events', eventRecord('one', changes));
/**
 * The first target stays intact and only the second is changed, so an expected path with
 * `targets[1]` also proves that the right index is reported.
 */
const target = (changes: object) => event({ targets: [agentTarget(), agentTarget(changes)] });
/**
 * `relationship` is cleared here because a reminder must not have one. The case that wants it
 * refused sets it again after the spread, where the later key wins.
 */
const notification = { target_kind: 'notification', notification_event: 'n', relationship: undefined };
const figma = artifactRecord('figma', 'file', 'abcdefgh');
/**
 * Takes the member out altogether, for events that have no object.
 */
const { object: _object, ...withoutObject } = eventRecord('one');

// The last column is either the path to the broken place or the name of a rule that spans several
// members. Some rows fix an order or an edge: the foreign record with an unknown `issue` must
// report `agents.issue`, so the form is checked before the scope; a missing member is reported at
// the object that lacks it; `constructor` and `toString` exist on every plain object, so a lookup
// that follows the prototype would wrongly find them.
test.each<[string, string, unknown, string]>([
  ['no record', 'events', null, 'events'],
  ['an unknown table', 'constructor', {}, 'domain_invalid_table'],
  ['an unknown member', 'events', target({ toString: 'x' }), 'events.targets[1]'],
  ['a missing member', 'events', target({ last_error: undefined }), 'events.targets[1]'],
  ['a wrong status', 'events', target({ status: 'lost' }), 'events.targets[1].status'],
  [
    'a broken target',
    'events',
    event({
      targets: [null, agentTarget({ relationship: { binding_id: 'b', work_context: { runtime: 'opencode' } } })],
    }),
    'events.targets[0]',
  ],
  ['a fraction', 'events', target({ exit_code: 0.5 }), 'events.targets[1].exit_code'],
  ['a time before 1970', 'events', event({ created_at: -1 }), 'events.created_at'],
  ['a long title', 'events', event({ title: 'x'.repeat(16385) }), 'events.title'],
  ['an empty id', 'events', event({ aliases: ['a', ''] }), 'events.aliases[1]'],
  ['a class instance', 'events', event({ source: new Date() }), 'events.source'],
  [
    'a breach in a foreign record',
    'agents',
    { ...stored('agents', agentRecord()), namespace_id: 'x', issue: 1 },
    'agents.issue',
  ],
  ['a foreign record', 'agents', { ...stored('agents', agentRecord()), namespace_id: 'x' }, 'domain_scope_mismatch'],
  ['another session', 'events', target({ target_session_id: 'x' }), 'agent_target'],
  [
    'a reminder with a relationship',
    'events',
    target({ ...notification, notification_destination: 'd', relationship: { binding_id: 'b' } }),
    'notification_target',
  ],
  ['a reminder to nobody', 'events', target(notification), 'notification_target'],
  [
    'a foreign artifact id',
    'artifacts',
    stored('artifacts', { ...artifactRecord(), id: 'x' }),
    'artifact_identity_invalid',
  ],
  [
    'a workspace event without its object',
    'events',
    stored('events', { ...withoutObject, provider: 'figma' }),
    'artifact_identity',
  ],
  ['a workspace event with a foreign object', 'events', event({ provider: 'figma' }), 'artifact_identity'],
  [
    'a content that its digest does not name',
    'event_observations',
    { ...observationOf(eventRecord('one')), content_digest: 'a'.repeat(64) },
    'observation_digest',
  ],
  [
    'a reply that is done',
    'timeline_entries',
    stored('timeline_entries', timelineEntry({ kind: 'reply', status: 'done' })),
    'timeline_status',
  ],
])('%s is refused', (_name, table, value, path) => {
  // Codes that begin with `domain_` or `artifact_identity_invalid` are whole messages already.
  // Everything else gets the prefix, also plain `artifact_identity`, which becomes
  // `domain_invalid_record:artifact_identity`.
  const code = /^(?:domain_|artifact_identity_invalid)/.test(path) ? path : `domain_invalid_record:${path}`;
  // Compares the whole message. A bare string given to `toThrow` would match a part of it, so
  // `events.targets[1]` would also pass for `events.targets[1].status`.
  expect(() => check(table, value)).toThrow(expect.objectContaining({ message: code }));
});

test('newer providers and runtimes are stored as they are', () => {
  const native = agentTarget({ relationship: { binding_id: 'b', work_context: { runtime: 'deepseek-harness' } } });
  const object = { ...figma, externalId: figma.id };
  const changes: Partial<EventBody> = { provider: 'figma', object, targets: [native] };
  // An event may lack its object under the provider of the fixture, whereas the table above
  // refuses the same body once its provider is `figma`.
  const records: [string, any][] = [
    ['agents', stored('agents', { ...agentRecord(), runtime: 'opencode' })],
    ['artifacts', stored('artifacts', figma)],
    ['events', stored('events', withoutObject)],
    ['events', event(changes)],
    ['event_observations', observationOf(eventRecord('one', changes))],
    ['metadata', { id: 'state', schema_version: 2, revision: 0, skip_reasons: { 'any name': 1 } }],
  ];
  for (const [table, record] of records) {
    // Copied before the check: that the same object comes back does not show whether it was
    // altered on the way.
    const copy = structuredClone(record);
    expect(check(table, record)).toBe(record);
    expect(record).toEqual(copy);
  }
  // The digest belongs to the event without the changes, so it is well formed but names another
  // content.
  const wrong = { ...observationOf(eventRecord('one', changes)), content_digest: eventDigest(eventRecord('one')) };
  expect(() => check('event_observations', wrong)).toThrow('domain_invalid_record:observation_digest');
});

// A new agent needs a contract of its own, with steps for the stores: without, its records are refused.
test.each(['openclaw', ...Object.keys(agents)])('records of %s can be stored', (name) => {
  const runtime = name as Runtime;
  // No expectation is needed, as a refusal throws and fails the test.
  check('agents', stored('agents', { ...agentRecord(), runtime }));
  check('conversations', stored('conversations', { ...conversationRecord(), runtime }));
  check('events', target({ relationship: { binding_id: 'b', work_context: { runtime } } }));
});

test('an event digest ignores when the content was captured', () => {
  const digest = eventDigest(eventRecord('one'));
  // Capture details differ both on the event and inside its target, and neither place may reach
  // the digest.
  const later: Partial<EventBody> = {
    observed_at: 9,
    capture_origin: 'derived_observation',
    targets: [agentTarget({ observed_at: 9 })],
  } as const;
  expect(eventDigest(eventRecord('one', later))).toBe(digest);
  // A target's `updated_at` does count, so targets are part of the digest and not left out as a
  // whole.
  expect(eventDigest(eventRecord('one', { targets: [agentTarget({ updated_at: 9 })] }))).not.toBe(digest);
});

test('a status that the model does not know is kept beside "unknown"', () => {
  expect(normalizeTarget({ target_type: 'openclaw', status: 'queued' })).toEqual({
    target_type: 'openclaw',
    target_kind: 'agent',
    status: 'unknown',
    source_status: 'queued',
  });
  // Without a `target_kind`, the presence of `notification_event` decides for a reminder; a status
  // that was never given is kept as an empty `source_status`.
  expect(normalizeTarget({ target_type: 'openclaw', notification_event: 'n' })).toMatchObject({
    target_kind: 'notification',
    source_status: '',
  });
});

test('a first-version event is converted', () => {
  const old = {
    ...eventRecord('one'),
    created_at: 1700000000.123,
    received_at: null,
    observed_at: 123.7,
    pr_number: 12,
    capture_origin: '',
    event_items: [{ line: 3, comment_id: 42 }],
    targets: [{ ...agentTarget(), updated_at: 5, status: 'queued' }],
  };
  // Times in seconds become milliseconds, 5 turning into 5000, but `observed_at` is only cut to a
  // whole number, from 123.7 to 123. Numeric ids become strings, while `line` stays a number.
  expect(upgradeV1('events', old, scope)).toMatchObject({
    created_at: 1700000000123,
    received_at: null,
    observed_at: 123,
    pr_number: '12',
    capture_origin: 'legacy_snapshot',
    event_items: [{ line: 3, comment_id: '42' }],
    targets: [{ updated_at: 5000, status: 'unknown', source_status: 'queued' }],
  });
  // 1.00001 seconds would be 1000.01 milliseconds, which is no whole number, so the conversion
  // refuses it instead of rounding.
  expect(() => upgradeV1('events', { ...old, created_at: 1.00001 }, scope)).toThrow('events.created_at');
});
