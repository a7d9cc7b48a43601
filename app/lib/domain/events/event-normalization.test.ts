/*
 * Checks how a received task becomes a stored event, from the whole record down to single members:
 * identity, delivery state, provider and failure codes. The cases vary one complete GitHub task,
 * `received`, through spreads, so what a case spells out is its whole difference. The last test
 * covers the filter that lets known codes through and turns other errors into one general code.
 */
import { expect, test } from 'vitest';
import { envelopeRecord, validateRecord } from '../../data-contracts/index.js';
import { artifactIdentity } from '../artifacts/artifact-identity.js';
import { captureCode, sourceFailureCode } from './capture-errors.js';
import { normalizeDomainEvent as normalize } from './event-normalization.js';

/**
 * The fraction shows that the clock is truncated: 1700000002000.7 has to be stored as
 * 1700000002000.
 */
const normalizeDomainEvent = (task: unknown, at = 1700000002000.7) => normalize(task, at);
const binding = 'b'.repeat(32);
const object = {
  ...artifactIdentity('github', 'pull_request', 7),
  title: 'Plan',
  url: 'https://github.com/a/b/pull/7',
};
/**
 * Times are in seconds here and come out in milliseconds. `message` holds the platform's event as
 * JSON text, from which the title and the comment are taken; `secret` must not reach the event.
 */
const payload = {
  object,
  binding_id: binding,
  binding_version: 1,
  source_event_id: 'comment-1',
  repo: 'a/b',
  pr_number: 12,
  target_session_id: 'session',
  target_agent_id: 'main',
  created_at: 1700000000,
  secret: 'never stored',
  message: JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: 'Why?', comment_id: 7 }),
};
const received = { version: 1, id: 'task-1', payload, received_at: 1700000001 };
/**
 * Session and agent differ from the payload's, so the result shows which side won. The ids must
 * agree with the task, or the resolution is refused. `token` sits beside an allowed member and has
 * to be dropped.
 */
const resolved = {
  version: 1,
  task_id: 'task-1',
  binding_id: binding,
  object_id: object.externalId,
  session_id: 'other',
  agent_id: 'other',
  work_context: { runtime: 'codex', token: 'never stored' },
};

test('a received task becomes an event that the stores take', () => {
  const event = normalizeDomainEvent({ ...received, resolved_target: resolved, batch_id: 'batch' });
  const scope = { namespace_id: 'local:x', device: 'device' };
  validateRecord('events', envelopeRecord('events', event, scope), scope);
  expect(event).toMatchObject({
    // Stored events are found again by this id.
    id: 'event:v1:2132f8ef5cc998b97e279d223b7d16ca8a096b0a9a4713fca69e1c0d62849227',
    provider: 'github',
    title: 'PR 新评论',
    text: 'Why?',
    pr_number: '12',
    batch_id: 'batch',
    created_at: 1700000000000,
    received_at: 1700000001000,
    observed_at: 1700000002000,
    event_items: [{ comment_id: '7', text: 'Why?' }],
    source_url: object.url,
    targets: [
      {
        id: 'task-1',
        target_kind: 'agent',
        target_type: 'openclaw',
        status: 'pending',
        target: { session_id: 'other', agent_id: 'other' },
        relationship: { binding_id: binding, work_context: { runtime: 'codex' } },
      },
    ],
  });
  // `toMatchObject` passes over extra members, so the whole event is searched for the two values
  // that must be gone.
  expect(JSON.stringify(event)).not.toContain('never stored');
});

// Each emoji takes two UTF-16 units, so 60,000 of them are 120,000 units, over the limit of
// 100,000. One unit is reserved for the ellipsis. The remaining 99,999 would split the last pair,
// which leaves 49,999 whole emoji.
test('nobody reads the end of an endless comment', () => {
  const message = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: '🙂'.repeat(60_000) });
  const { text, event_items } = normalizeDomainEvent({ ...received, payload: { ...payload, message } });
  expect(text).toBe(`${'🙂'.repeat(49_999)}…`);
  expect(event_items[0]!.text).toBe(text);
});

// With a `source_event_id` the task's id does not enter the hash. Without one it does, so the set
// holds three ids: the shared one and one for each lone task.
test('tasks about one platform event share its id, others have their own', () => {
  const id = (task: string, changes = {}) =>
    normalizeDomainEvent({ ...received, id: task, payload: { ...payload, ...changes } }).id;
  expect(id('task-2')).toBe(id('task-1'));
  const alone = { source_event_id: '' };
  expect(new Set([id('task-1'), id('task-1', alone), id('task-2', alone)]).size).toBe(3);
});

const waiting = { error: 'runtime_waiting_user' };
const inRuntime = (runtime: string) => ({ work_context: { runtime } });
// The columns are task id, result, changes to the payload and expected target. The prefix
// `feishu-` makes the task a notification, for which `ack` means `sent`; elsewhere it means done,
// or skipped if only recorded. `runtime_waiting_user` becomes a wait reason while observing, and a
// permission code for an uncertain run in `claude-code`. The unlisted action `queued` survives as
// `source_status`.
test.each([
  ['feishu-1', { action: 'ack' }, {}, { status: 'sent', target_kind: 'notification', target_type: 'feishu' }],
  ['task', { action: 'ack' }, {}, { status: 'done' }],
  [
    'task',
    { action: 'ack', record_only: true, skip_reason: 'record_only' },
    {},
    { status: 'skipped', skip_reason: 'record_only' },
  ],
  ['task', { action: 'fail', error: 'x' }, {}, { status: 'failed', last_error: 'x' }],
  ['task', { action: 'observing', ...waiting }, {}, { status: 'running', last_error: '', wait_reason: waiting.error }],
  [
    'task',
    { action: 'uncertain', ...waiting },
    inRuntime('claude-code'),
    { last_error: 'claude_background_permission_required' },
  ],
  ['task', { action: 'uncertain', ...waiting }, inRuntime('codex'), { last_error: waiting.error }],
  ['task', { action: 'queued' }, {}, { status: 'unknown', source_status: 'queued' }],
  ['task', undefined, { status: 'received' }, { status: 'pending' }],
])('the delivery of %s with result %j', (id, result, more, target) => {
  const event = normalizeDomainEvent({ ...received, id, result, payload: { ...payload, ...more } });
  expect(event.targets[0]).toMatchObject(target);
});

// With the artifact gone, the repo prefix `feishu/` tells the platform, and GitHub is the default.
// A named provider counts before both. A link that carries a user name and password is stored as
// empty.
test('without an artifact the platform is told by the task', () => {
  const event = (changes: object) =>
    normalizeDomainEvent({ ...received, payload: { ...payload, object: undefined, ...changes } });
  expect(event({ repo: 'feishu/docs' }).provider).toBe('feishu');
  expect(event({}).provider).toBe('github');
  expect(event({ provider: 'notion', source_url: 'https://ana:x@a.b' })).toMatchObject({
    provider: 'notion',
    source_url: '',
  });
});

// An absent `resolved_target` is allowed, but `null` is a resolution without content and fails. An
// empty array as object is truthy, so it reaches the artifact check and fails with that check's
// own code.
test.each([
  [null, 'domain_source_unsupported'],
  [[], 'domain_source_unsupported'],
  [{ ...received, version: 2 }, 'domain_source_unsupported'],
  [{ ...received, payload: null }, 'domain_source_unsupported'],
  [{ ...received, resolved_target: { ...resolved, binding_id: 'x' } }, 'domain_source_invalid_resolved_target'],
  [{ ...received, resolved_target: null }, 'domain_source_invalid_resolved_target'],
  [
    { ...received, payload: { ...payload, object: { ...object, native_id: 'x!' } } },
    'artifact_identity_invalid:native_id',
  ],
  [{ ...received, payload: { ...payload, object: [] } }, 'artifact_identity_invalid:identity_version'],
])('what is no task fails as its source: %#', (task, code) => {
  let failure: unknown;
  try {
    normalizeDomainEvent(task);
  } catch (error) {
    failure = error;
  }
  expect(sourceFailureCode(failure)).toBe(code);
});

test('only known codes pass', () => {
  const passing = ['invalid_json', 'domain_invalid_record:events.targets[0].status', 'artifact_identity_invalid:kind'];
  expect(passing.map(captureCode)).toEqual(passing);
  // The third has a known prefix with an unknown member, and the fourth is too long. A set of one
  // proves that all five values end as the same code, so no path or detail is passed on.
  const others = [
    'ENOENT: /home/ana',
    'domain_x: secret',
    'artifact_identity_invalid:ana',
    `domain_${'a'.repeat(240)}`,
    7,
  ];
  expect(new Set(others.map(captureCode))).toEqual(new Set(['domain_capture_pending']));
  expect(sourceFailureCode(new Error('database is locked'))).toBeNull();
});
