/*
 * Builds databases in memory from the baseline schema and the later steps, then checks them
 * through plain SQL. The tests cover the released checksums, the lookup keys, the history read
 * back from its parts, the order of events and the payloads that the table refuses.
 */
import SQLite from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { device, eventId, eventRecord } from '../../../../test/support/store/records.js';
import { eventDigest, envelopeRecord, validateRecord } from '../../data-contracts/index.js';
import { createDomainSchema, domains, stepsUpTo } from './index.js';

const scope = { namespace_id: 'local:1', device };

/**
 * The baseline has no apply of its own, so createDomainSchema has to come first; steps without
 * apply are skipped. Version 2 stops at the baseline, Infinity takes every step. Call it inside a
 * running test, because onTestFinished closes the database.
 */
function file(domain: (typeof domains)[number], version = Infinity) {
  const db = new SQLite(':memory:');
  onTestFinished(() => void db.close());
  createDomainSchema(db, domain);
  for (const step of stepsUpTo(domain, version)) step.apply?.(db);
  return db;
}

test('a released step never changes', () => {
  const steps = domains.flatMap((domain) => stepsUpTo(domain, Infinity));
  const checksums = Object.fromEntries(steps.map((step) => [step.migration_id, step.checksum.slice(0, 16)]));
  // A new step needs its entry here, as the whole object is compared. The three baselines share
  // one value because a single checksum covers the schemas of all domains.
  expect(checksums).toEqual({
    'agents-v1-v2': '3aaaf564232ba3fe',
    'agents-v2-v3-native-runtimes': 'ea45a36cd4421796',
    'events-v1-v2': '3aaaf564232ba3fe',
    'events-v2-v3': '0233fb88014c3adf',
    'events-v3-v4': '7b2c20bbe8345527',
    'events-v4-v5-workspace': '2e36712b5c803589',
    'events-v5-v6-native-runtimes': 'ea45a36cd4421796',
    'relations-v1-v2': '3aaaf564232ba3fe',
    'relations-v2-v3-workspace': '2e36712b5c803589',
  });
});

/**
 * Saving the same device and id again updates the row in place, so it counts as an update and not
 * as a delete followed by an insert.
 */
const insert = `INSERT INTO events (device, id, payload) VALUES (?, ?, ?)
  ON CONFLICT (device, id) DO UPDATE SET payload = excluded.payload`;

test('events are found by their aliases and batches, before and after a change', () => {
  // Starting at version 2 puts the first event in the table before the later steps run, so they
  // have to derive keys from a row that already exists.
  const db = file('events', 2);
  const save = (value: object, id = eventId('one')) =>
    db
      .prepare(insert)
      .run(device, id, JSON.stringify(envelopeRecord('events', { ...eventRecord('one'), ...value }, scope)));
  const keys = () => db.prepare('SELECT kind, key FROM event_lookup_keys').raw().all().join(' ');
  // A repeated batch must give one key, and a target without a batch none.
  const targets = [{ batch_id: 'b' }, { batch_id: 'b' }, {}];
  save({ aliases: ['x', 'x'], targets });
  for (const step of stepsUpTo('events', Infinity)) step.apply?.(db);
  expect(keys()).toBe('alias,x batch,b');
  save({ aliases: ['x', 'y', 'y'], targets });
  expect(keys()).toBe('alias,x alias,y batch,b');
  // Keys that the new payload no longer has must go: alias y and batch b disappear.
  save({ aliases: ['x'], targets: [{ batch_id: 'c' }, { batch_id: 'c' }] });
  expect(keys()).toBe('alias,x batch,c');
  db.exec('DELETE FROM events');
  expect(keys()).toBe('');
});

test('a compact change reads as the whole observation', () => {
  const db = file('events');
  const event = { ...eventRecord('one'), updated_at: null };
  db.prepare(insert).run(device, event.id, JSON.stringify(envelopeRecord('events', event, scope)));
  // Splits the event in two: content is stored once under a key, details stay with the change that
  // names this key.
  const { targets, created_at, received_at, updated_at, observed_at, capture_origin, aliases, source, ...content } =
    event;
  const details = { targets, created_at, received_at, updated_at, observed_at, capture_origin, aliases, source };
  const observation = envelopeRecord(
    'event_observations',
    {
      id: 'observation:v2:1',
      event_id: event.id,
      recorded_at: observed_at,
      source_commit_id: 'feed/1',
      sequence: 1,
      occurrence_kind: capture_origin,
      content_digest: eventDigest(event),
      event,
    },
    scope,
  );
  db.prepare('INSERT INTO event_contents VALUES (?, ?, ?, ?)').run(
    device,
    event.id,
    'content',
    JSON.stringify(content),
  );
  const change = [device, observation.id, event.id, 'content', JSON.stringify({ ...observation, event: details })];
  db.prepare(`INSERT INTO event_changes VALUES (?, ?, ?, ?, ?, '["task-1"]', '{}')`).run(...change);
  const read = JSON.parse(db.prepare<[], string>('SELECT payload FROM event_history').pluck().get()!);
  expect(validateRecord('event_observations', read, scope)).toEqual(observation);
});

test('the newest event stands first, and only canonical ids sort by their bytes', () => {
  const db = file('events');
  // Zero counts as no created_at, so the second row sorts by received_at as -7000; with neither
  // time the order is 0. The capital A is outside 0-9a-f and the extra 0 makes the id 74
  // characters long, so both rows get legacy_sort_id 1.
  const rows: [string, object][] = [
    [eventId('one'), { created_at: 5000 }],
    [eventId('two'), { created_at: 0, received_at: 7000 }],
    [eventId('three'), { created_at: null, received_at: null }],
    [`event:v1:${'A'.repeat(64)}`, { created_at: 9000 }],
    [`${eventId('one')}0`, { created_at: 1000 }],
  ];
  for (const [id, changes] of rows) {
    db.prepare(insert).run(
      device,
      id,
      JSON.stringify(envelopeRecord('events', { ...eventRecord('one', changes), id }, scope)),
    );
  }
  const order = db.prepare('SELECT page_order_ms, legacy_sort_id FROM events ORDER BY page_order_ms').raw().all();
  expect(order).toEqual([
    [-9000, 1],
    [-7000, 0],
    [-5000, 0],
    [-1000, 1],
    [0, 0],
  ]);
});

test.each([
  ['another id', { id: 'x' }],
  ['another device', { origin_device_id: 'x' }],
  ['another model', { model_version: 1 }],
  ['no id', { id: undefined }],
])('a payload with %s is refused by the table', (_name, changes) => {
  // JSON.stringify drops an undefined id, so json_extract gives NULL. The table compares with IS,
  // which makes that false; with = the result would be NULL, and a CHECK lets NULL pass.
  const payload = JSON.stringify({ ...envelopeRecord('events', eventRecord('one'), scope), ...changes });
  expect(() => file('events').prepare(insert).run(device, eventId('one'), payload)).toThrow('CHECK constraint failed');
});
