/*
 * Runs projectRelationships on made-up bindings, events and reply evidence, and checks the ids,
 * times and order of the resulting entries. The helpers default to a target that belongs to the
 * one shared binding, so a test states only what departs from that. Since observed keeps to the
 * same event, several observations in a list are successive readings of it. Reply evidence reaches
 * a delivery through the batch id they share.
 */
import { expect, test } from 'vitest';
import { testBinding } from '../../../../test/support/store/bindings.js';
import { replyManifest } from '../../../../test/support/store/journal.js';
import { agentTarget, device, eventId, eventRecord } from '../../../../test/support/store/records.js';
import type { ArtifactBinding } from '../../contracts/artifacts/artifact-bindings.js';
import type { ObservedEvent, ReplyEvidence } from '../../contracts/artifacts/relationship-projection.js';
import type { DeliveryTarget } from '../../data-contracts/index.js';
import { conversation, projectRelationships } from './relationship-projection.js';

const binding = testBinding(0, { created_at: 1000, verified_at: 2000 });
const { id } = binding.origin;
const batch = 'e'.repeat(64);

/**
 * Changes replace whole members: a case that gives its own relationship has to repeat the binding
 * id, or the target would match no binding.
 */
const taskTarget = (changes: Partial<DeliveryTarget> = {}) =>
  agentTarget({ target: { session_id: 'session-0', agent_id: 'main' }, relationship: { binding_id: id }, ...changes });

function observed(number: number, target: DeliveryTarget, changes: Partial<ObservedEvent> = {}): ObservedEvent {
  return {
    ...eventRecord('a', { object: { ...binding.object, id: binding.object.externalId }, targets: [target] }),
    observation_id: `o${number}`,
    source_sequence: number,
    changed_targets: [target.id],
    legacy_observation: false,
    ...changes,
  };
}

/**
 * Without a reply the Map is built from undefined and stays empty.
 */
const project = (events: ObservedEvent[], reply?: ReplyEvidence, records = [binding]) =>
  projectRelationships({ records, events, evidence: new Map(reply && [[batch, reply]]), device, observedAt: 9000 });
const idsOf = (entries: { id: string; kind: string }[], kind: string) =>
  entries.filter((entry) => entry.kind === kind).map((entry) => entry.id);

test('a conversation keeps its identity when its session goes on', () => {
  // The session reference plays no part where there is a conversation reference; without a work
  // context, the binding's own session id stands in.
  const inside = (work_context?: ArtifactBinding['work_context']) => conversation({ ...binding, work_context });
  const first = inside({ runtime: 'hermes', conversationRef: 'c', sessionRef: '1' });
  expect(inside({ runtime: 'hermes', conversationRef: 'c', sessionRef: '2' })).toEqual(first);
  expect(first).toMatchObject({ runtime: 'hermes', reference: 'c' });
  expect(inside()).toMatchObject({ runtime: 'openclaw', reference: 'session-0' });
  // Stored everywhere: it has to stay this one for ever.
  expect(inside().id).toBe('422826ccf0fbad47b477f97aab03b77e0fb72aba1807583955de6d85404dbb27');
});

test('bindings become relationships of their conversations', () => {
  // The second binding shares the first one's session and so its conversation, while the one of
  // another device is dropped: one conversation, two relationships.
  const second = { ...testBinding(1), session_id: 'session-0' };
  const elsewhere = { ...testBinding(2), device_id: 'another' };
  const { conversations, relationships, entries } = project([], undefined, [binding, second, elsewhere]);
  expect([conversations.length, relationships.length]).toEqual([1, 2]);
  // The second binding has neither time, so it gets just its association entry, without a date.
  expect(entries).toMatchObject([
    { id: `binding:${id}`, title: '登记产物关联', occurred_at: 1000, node_type: 'artifact_reference' },
    { id: `verified:${id}`, occurred_at: 2000, observed_at: 9000 },
    { title: '已有产物关联（原始时间未记录）', occurred_at: null },
  ]);
});

test('a delivery gets an entry for each change, and the event one with its latest content', () => {
  const target = taskTarget({ batch_id: batch });
  const events = [
    observed(1, target),
    observed(2, target, { changed_targets: [], title: 'Edited' }),
    observed(3, target, { changed_targets: null, capture_origin: 'derived_observation' }),
    // Listed as changed, it counts even if it reads the same.
    observed(4, target),
  ];
  // Observation 1 makes an entry. 2 lists no change and 3, derived, has the same facts, so both
  // keep that entry, and the ids they would have had are reported as obsolete. 4 makes a new one.
  // The feedback entry has one id throughout, so the title of 4 replaces the edited one.
  const { entries, obsoleteEntries } = project(events);
  const feedback = `event:${id}:${eventId('a')}`;
  const delivery = (number: number) => `delivery:${id}:task-1:o${number}`;
  expect(entries.find((entry) => entry.id === feedback)).toMatchObject({ observation_id: 'o4', title: 'Comment a' });
  expect(idsOf(entries, 'delivery')).toEqual([delivery(1), delivery(4)]);
  expect(obsoleteEntries.map((entry) => entry.id)).toEqual([delivery(2), delivery(3)]);
});

test('observations from before the change history share an entry while they say the same', () => {
  const legacy = { legacy_observation: true, changed_targets: null };
  const failed = taskTarget({ status: 'failed', last_error: 'x' });
  const events = [observed(1, taskTarget(), legacy), observed(2, taskTarget(), legacy), observed(3, failed, legacy)];
  // The ids end in a hash of status, update time and error instead of the observation: 1 and 2
  // come out equal and fill one entry, while the failure makes a second.
  const deliveries = idsOf(project(events).entries, 'delivery');
  expect(deliveries).toHaveLength(2);
  expect(deliveries[0]).toMatch(/:[0-9a-f]{24}$/);
});

test.each<[string, Partial<DeliveryTarget>]>([
  ['another session', { target: { session_id: 'other', agent_id: 'main' } }],
  ['another agent', { target: { session_id: 'session-0', agent_id: 'other' } }],
  ['another runtime', { relationship: { binding_id: id, work_context: { runtime: 'codex' } } }],
  ['a reminder', { target_type: 'lark' }],
])('feedback for %s is none for the binding', (_name, changes) => {
  // The event's only target is refused, so the event counts as unmatched and leaves no feedback.
  const { entries, unmatched_events } = project([observed(1, taskTarget(changes))]);
  expect([idsOf(entries, 'feedback'), unmatched_events]).toEqual([[], 1]);
});

const reply = (status: string) => ({ id: 'a'.repeat(32), status, created_at: 3000, native_id: '77' });
const receipt = {
  version: 1,
  batch_id: batch,
  complete: true,
  completed_at: 4000,
  operations: { 5: reply('confirmed') },
};
const manifest = replyManifest(batch, binding);
const confirmed = `reply:${batch}:${'a'.repeat(32)}:confirmed`;

// Expected are the reply entries in order, and whether a warning is given. In the last case the
// integer key 5 is listed before toString, whose status is not accepted: the first reply stays,
// and the completion entry is not reached.
test.each<[string, ReplyEvidence, replies: string[], warned: boolean]>([
  ['valid', { manifest, receipt }, [confirmed, `reply_complete:${batch}`], false],
  ['without a receipt', { manifest, receipt: null }, [], false],
  ['unreadable', { error: true }, [], true],
  ['of another conversation', { manifest: { ...manifest, session_id: 'other' }, receipt }, [], true],
  ['without operations', { manifest, receipt: { ...receipt, operations: [] } }, [], true],
  [
    'valid up to its second reply',
    { manifest, receipt: { ...receipt, operations: { 5: reply('confirmed'), toString: reply('sent') } } },
    [confirmed],
    true,
  ],
])('reply evidence that is %s', (_name, evidence, replies, warned) => {
  // The batch id on the target is what makes the projection look up the evidence.
  const { entries, warnings } = project([observed(1, taskTarget({ batch_id: batch }))], evidence);
  const found = entries.filter(({ kind }) => kind.startsWith('reply'));
  expect(found.map((entry) => entry.id)).toEqual(replies);
  for (const entry of found)
    expect(entry).toMatchObject({ caused_by: [`delivery:${id}:task-1:o1`], event_id: eventId('a') });
  expect(warnings).toEqual(warned ? ['reply_evidence_unavailable'] : []);
});
