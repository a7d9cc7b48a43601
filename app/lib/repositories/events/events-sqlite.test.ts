/*
 * Tests saving and reading events through the repository, each on a state file of its own. Most
 * cases feed one event as seen at different times, built by seen, under commit names built by
 * commit, and then look at three things: whether save reports a change, what the current record
 * says and which observations were kept. The later ones cover observations in the older form, a
 * failure halfway, cleared history, and finding events by alias or batch.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { agentTarget, device, eventId, eventRecord } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { eventDigest, validateRecord, type DeliveryTarget, type EventBody } from '../../data-contracts/index.js';
import { clearStoredHistory, domainDB, readDomain, withDomainStorage } from '../storage/index.js';
import { eventsRepository as events, type Provenance } from './events-sqlite.js';

const newStore = () => join(temporaryFolder(), 'bridge.json.state');

/** One event as a feed commit told it at that time. */
function seen(at: number, target: Partial<DeliveryTarget> = {}, changes: Partial<EventBody> = {}): EventBody {
  // The target carries the same time as the event unless `target` overrides it, so `at` alone
  // decides which of two looks is the later one.
  const targets = [agentTarget({ updated_at: at, observed_at: at, ...target })];
  return eventRecord('one', { observed_at: at, updated_at: at, targets, ...changes });
}

/**
 * The source and the commit id are equal here; `changes` comes last, so a test can add attempts or
 * replace any of them.
 */
const commit = (name: string, changes: Provenance = {}): Provenance => ({
  source: `feed/${name}`,
  fingerprint: '1:2',
  source_commit_id: `feed/${name}`,
  ...changes,
});

const current = (statePath: string) => events.detail(statePath, device, eventId('one')).event;

test('a commit is stored once, and never with other facts', () => {
  const statePath = newStore();
  const again = (event: EventBody, provenance: Provenance) => events.save(statePath, device, event, provenance);
  expect(again(seen(10), commit('a', { attempts: { 'task-1': 1 } }))).toBe(true);
  // The same facts under the same commit id are recognised, so nothing is written and the revision
  // stays at 1.
  expect(again(seen(10), commit('a', { attempts: { 'task-1': 1 }, transient: true }))).toBe(false);
  expect(events.revision(statePath, device)).toBe(1);
  expect(events.checkpoints(statePath, device).size).toBe(0);

  // Another status, another count and missing attempts each make a conflict: a commit is bound to
  // its attempts as well as to its event.
  for (const [event, attempts] of [
    [seen(10, { status: 'done' }), { 'task-1': 1 }],
    [seen(10), { 'task-1': 2 }],
    [seen(10), {}],
  ] as const) {
    expect(() => again(event, commit('a', { attempts }))).toThrow('domain_source_commit_conflict');
  }
  // Attempts may only name targets that the event has, and `other` is none of them.
  expect(() => again(seen(10), commit('b', { attempts: { other: 1 } }))).toThrow('domain_invalid_record:attempts');
  expect(() => again({ ...seen(10), namespace_id: 'local:x' } as EventBody, {})).toThrow('domain_scope_mismatch');
  expect(events.checkpoints(statePath, device).size).toBe(0);
  // None of the rejected saves has left an observation behind.
  expect(events.observations(statePath, device)).toHaveLength(1);
});

test('commits in any order give the same current record', () => {
  // Each step brings something of its own: aliases at 10 and 30, a second target at 30, the last
  // title and text at 40.
  const steps = [
    seen(10, {}, { title: 'First', aliases: ['z'] }),
    seen(20, { status: 'running' }),
    seen(30, { id: 'task-2' }, { title: 'Edited', aliases: ['a'] }),
    seen(40, { status: 'done', duration_ms: 5 }, { title: 'Last', text: 'new' }),
  ];
  const outcome = (order: number[]) => {
    const statePath = newStore();
    events.saving(statePath, device, (save) => order.forEach((step) => save(steps[step]!, commit(`${step}`))));
    // The namespace and the revision are left out and the targets sorted, so that only the facts
    // of the event are compared.
    const { namespace_id: _namespace, record_revision: _revision, targets, ...event } = current(statePath);
    return { ...event, targets: targets.toSorted((a, b) => (a.id < b.id ? -1 : 1)) };
  };
  const expected = outcome([0, 1, 2, 3]);
  // The title comes from the latest time, 40, whatever was saved last, while aliases are gathered
  // from all steps.
  expect(expected).toMatchObject({ title: 'Last', aliases: ['a', 'task-one', 'z'], updated_at: 40 });
  for (const order of [
    [3, 2, 1, 0],
    [1, 3, 0, 2],
    [2, 0, 3, 1],
  ]) {
    expect(outcome(order)).toEqual(expected);
  }
});

test('looking again at the same facts changes nothing', () => {
  const statePath = newStore();
  events.save(statePath, device, seen(10));
  // The later look reports no change and the record keeps its time of 10, yet it counts for the
  // target: a status seen at 40 is older than the look at 50 and is dropped below.
  expect(events.save(statePath, device, seen(50))).toBe(false);
  expect(events.revision(statePath, device)).toBe(1);
  expect(current(statePath)).toMatchObject({ updated_at: 10, observed_at: 10 });
  // But what was seen between the two looks is now too old.
  events.save(statePath, device, seen(40, { status: 'failed' }), commit('late'));
  expect(current(statePath).targets[0]!.status).toBe('pending');
});

test('a waiting reason found later is stored once', () => {
  const statePath = newStore();
  events.save(statePath, device, seen(100), commit('a'));
  // The snapshot at 140 shows the same facts, so it adds no observation, but it is later than the
  // 120 used in the passes below.
  events.save(statePath, device, seen(140, {}, { capture_origin: 'recovery_snapshot' }), { source: 'history/a' });
  for (let pass = 0; pass < 5; pass++) {
    const stored = current(statePath);
    // Every pass starts from the stored record. The first adds the waiting reason; the other four
    // find it there already.
    const targets = stored.targets.map((target) => ({ ...target, wait_reason: 'agent_busy' }));
    const derived = { capture_origin: 'derived_observation', observed_at: 120, handling: 'agent' } as const;
    events.save(statePath, device, { ...stored, ...derived, targets });
  }
  expect(current(statePath)).toMatchObject({ handling: 'agent', targets: [{ wait_reason: 'agent_busy' }] });
  // One observation is from commit a and one from the first pass.
  expect(events.observations(statePath, device)).toHaveLength(2);
  expect(events.revision(statePath, device)).toBe(2);

  // Written while the pass ran, which had taken its time before.
  events.save(statePath, device, seen(141, {}, { text: 'edited' }), commit('b'));
  expect(current(statePath).text).toBe('edited');
});

test('a late commit is compared with what was known at its own time', () => {
  const statePath = newStore();
  const save = (event: EventBody, name: string, attempts = {}) =>
    events.save(statePath, device, event, commit(name, { attempts }));
  save(seen(10), 'a', { 'task-1': 1 });
  save(seen(40, { status: 'done' }), 'd', { 'task-1': 2 });
  // At 20 the last known state was pending with one attempt, from time 10, so this says nothing
  // new although the current record is already done.
  expect(save(seen(20), 'b', { 'task-1': 1 })).toBe(false);
  // At 30 the status differs from the one known for that time, so the step is kept. It takes its
  // place between the other two and leaves the current status alone.
  expect(save(seen(30, { status: 'running' }), 'c', { 'task-1': 1 })).toBe(true);
  const steps = events.observations(statePath, device, eventId('one'));
  expect(steps.map(({ event, attempts }) => [event.targets[0]!.status, attempts])).toEqual([
    ['pending', { 'task-1': 1 }],
    ['running', { 'task-1': 1 }],
    ['done', { 'task-1': 2 }],
  ]);
  expect(current(statePath).targets[0]!.status).toBe('done');
});

test('a long text is stored once for many steps, and each step reads as a whole', () => {
  const statePath = newStore();
  // A null character, half a surrogate pair, a quote and a backslash all have to survive storage;
  // JSON writes each of them as an escape.
  const text = 'é\u0000\ud800"\\'.repeat(1000);
  const statuses = ['pending', 'running', 'uncertain', 'failed', 'running', 'done'] as const;
  statuses.forEach((status, index) => {
    // The second target keeps its time of 10 in every step, so after the first step only the other
    // one moves.
    const other = agentTarget({ id: 'task-2', observed_at: 10 });
    const event = seen(10 + index, { status }, { text, received_at: null });
    events.save(statePath, device, { ...event, targets: [...event.targets, other] }, commit(`${index}`));
  });
  // Only received_at differs, from null to 7. That counts as a new version of the content, so an
  // observation is kept although no target changed.
  events.save(statePath, device, seen(20, { status: 'done' }, { text, received_at: 7 }), commit('again'));

  const rows = events.observations(statePath, device);
  // The first step holds both targets, both changed. The next five hold just the one that moved.
  // The last holds its one target with no change.
  expect(rows.map((row) => [row.event.targets.length, row.changed_targets!.length])).toEqual([
    [2, 2],
    ...statuses.slice(1).map(() => [1, 1]),
    [1, 0],
  ]);
  const { namespace_id } = withDomainStorage(statePath, ({ namespace_id }) => ({ namespace_id }));
  const viewed = readDomain(statePath, 'events', 'event_observations', device);
  expect(viewed).toHaveLength(rows.length);
  for (const row of viewed) {
    validateRecord('event_observations', row, { namespace_id, device });
    // The general view has no changed targets or attempts, so these are taken off before the two
    // ways of reading are compared.
    const { changed_targets: _changed, attempts: _attempts, ...whole } = rows.find(({ id }) => id === row.id)!;
    expect(row).toEqual(whole);
    expect(row.event.text).toBe(text);
  }
  const contents = 'SELECT count(*) FROM event_contents';
  // Seven observations share one content row, as received_at is not part of what is hashed.
  expect(domainDB(statePath, 'events', (db) => db.prepare(contents).pluck().get())).toBe(1);
});

test('observations from before the change history are kept and recognised', () => {
  const statePath = newStore();
  events.save(statePath, device, seen(10));
  const event = seen(5, { status: 'running' });
  const { namespace_id } = current(statePath);
  const observation = {
    model_version: 2,
    namespace_id,
    origin_device_id: device,
    identity_version: 1,
    record_revision: 1,
    time_unit: 'unix_ms',
    id: 'observation:v1:x',
    event_id: event.id,
    recorded_at: 5,
    sequence: null,
    source_commit_id: 'feed/old',
    occurrence_kind: 'source_commit',
    content_digest: eventDigest(event),
    event,
  };
  // Written straight into the table, because save stores new observations in the form of changes.
  domainDB(statePath, 'events', (db) =>
    db
      .prepare('INSERT INTO event_observations (device, id, payload) VALUES (?, ?, ?)')
      .run(device, observation.id, JSON.stringify(observation)),
  );
  // The older observation can't tell attempts, so the 3 given here is no conflict; only the
  // event's digest is compared.
  expect(events.save(statePath, device, event, commit('old', { attempts: { 'task-1': 3 } }))).toBe(false);
  expect(() => events.save(statePath, device, seen(5), commit('old'))).toThrow('domain_source_commit_conflict');
  // At 7 the older observation from time 5 already says running, so nothing changed. It takes part
  // in the comparison like any other step.
  expect(events.save(statePath, device, seen(7, { status: 'running' }), commit('late'))).toBe(false);
  expect(events.observations(statePath, device).map(({ id }) => id)[0]).toBe('observation:v1:x');
});

test('what was saved before a failure is kept', () => {
  const statePath = newStore();
  const fails = () =>
    events.saving(statePath, device, (save) => {
      // The error comes after this save and reaches the caller, but does not undo it.
      save(eventRecord('one'));
      throw new Error('stop');
    });
  expect(fails).toThrow('stop');
  expect(current(statePath).id).toBe(eventId('one'));
});

test('a cleared event stays away; only its source is noted', async () => {
  const statePath = newStore();
  events.save(statePath, device, seen(10), commit('a'));
  await clearStoredHistory(statePath, device);
  // The event has a new status, yet the save must not bring it back. The source is still noted, so
  // progress knows feed/b.
  expect(events.save(statePath, device, seen(20, { status: 'done' }), commit('b'))).toBe(false);
  expect(events.all(statePath, device)).toEqual([]);
  expect(events.progress(statePath, device, 'feed/b')).toEqual({ fingerprint: '1:2', status: 'ok' });
});

test('events are found by their aliases and batches, unless these are ambiguous', () => {
  const statePath = newStore();
  const alias = 'a'.repeat(32);
  const shared = 'b'.repeat(32);
  const batched = (id: string, batch_id: string) => agentTarget({ id, batch_id });
  const ownAnswer = { ...batched('own', 'b2'), status: 'skipped', skip_reason: 'confirmed_self_reply' } as const;
  const deleted = { ...batched('deleted', 'b2'), status: 'skipped', skip_reason: 'record_only' } as const;
  const came = (received_at: number, comment_id: string) => ({ received_at, event_items: [{ comment_id }] });
  // Batch b2 links all of these except z, while the shared alias belongs to both x and y.
  const items = [
    eventRecord('x', { aliases: [alias, shared], targets: [batched('x', 'b1'), batched('x2', 'b2')], ...came(3, 'x') }),
    ...['10', '9', '100'].map((id) => eventRecord(id, { targets: [batched(id, 'b2')], ...came(2, id) })),
    eventRecord('y', { aliases: [shared], targets: [batched('y', 'b2')], ...came(1, 'y') }),
    eventRecord('z', { aliases: ['z'], targets: [batched('z', 'b3')] }),
    eventRecord('own', { targets: [ownAnswer], event_items: [{ title: 'own' }] }),
    eventRecord('deleted', { targets: [deleted], event_items: [{ title: 'deleted' }] }),
  ];
  events.saving(statePath, device, (save) => items.forEach((event) => save(event)));

  const { event, related } = events.detail(statePath, device, alias);
  expect(event.id).toBe(eventId('x'));
  // Ordered by received_at, then by comment id as a number: as text, 10 would come before 9. The
  // event itself is in the list, but the skipped own and deleted ones are not.
  expect(related.map(({ event_items }) => event_items[0]!.comment_id)).toEqual(['y', '9', '10', '100', 'x']);
  expect(events.detail(statePath, device, eventId('own')).related).toHaveLength(6);
  // Eight events, so the skipped ones count here.
  expect(events.inBatches(statePath, device, ['b2', 'b3'])).toHaveLength(8);
  // An alias of two events fails just like an unknown one, so neither event is picked by chance.
  for (const id of [shared, 'unknown']) expect(() => events.detail(statePath, device, id)).toThrow('event_not_found');
  const resolved = [alias, shared, alias.toUpperCase(), 'z'].map((id) =>
    events.resolveSignalAlias(statePath, device, id),
  );
  // The alias must match in its exact case. The short z gives null even though one event has it.
  expect(resolved).toEqual([eventId('x'), null, null, null]);
  const known = events.withAliases(statePath, device, (known) => known([shared, 'none', alias]));
  // Here a shared alias does count as known, as the question is only whether some event has it.
  expect(known.sort()).toEqual([alias, shared].sort());
});
