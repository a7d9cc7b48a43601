/*
 * Runs the binding store against real SQLite files, under a new state path for each test. The
 * store remembers revisions by object, so it matters which object a test passes on: `saved`
 * returns the very record it stored, while `read` decodes a new copy each time. Most tests save a
 * pending binding, change it through one of these objects and then check the stored result or the
 * failure code. The last ones go around the store and alter the file itself.
 */
import { renameSync, statSync, symlinkSync } from 'node:fs';
import SQLite from 'better-sqlite3';
import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { ArtifactBinding } from '../../contracts/artifacts/artifact-bindings.js';
import { artifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import * as store from './artifact-store.js';

const device = 'd'.repeat(32);
let statePath: string;
beforeEach(() => {
  statePath = `${temporaryFolder()}/bridge.json.state`;
});

/**
 * Ids have 32 characters: 1 becomes 31 zeros and a 1.
 */
const idOf = (number: number) => String(number).padStart(32, '0');

/**
 * `change` replaces whole members, so a test that passes `origin` has to repeat its id and status.
 */
function binding(number: number, change: Partial<ArtifactBinding> = {}): ArtifactBinding {
  return {
    device_id: device,
    session_id: 'session',
    agent_id: 'main',
    object: { ...artifactIdentity('github', 'issue', number), title: 'Plan', url: `https://example.com/${number}` },
    origin: { id: idOf(number), status: 'pending', binding_version: 1, proof: `proof ${number}` },
    ...change,
  };
}

/**
 * Saving also writes the times into this object and ties revision 1 to it, so it can be saved
 * again without a read.
 */
function saved(number: number): ArtifactBinding {
  const record = binding(number);
  store.saveArtifactBinding(statePath, record);
  return record;
}

/**
 * The `!` is for the type checker only: a missing binding still comes back as null.
 */
const read = (number: number) => store.readArtifactBindingByID(statePath, idOf(number))!;

describe('saving', () => {
  test('records when each status was first reached', () => {
    const record = saved(1);
    const { created_at } = record.origin;
    expect(record.origin.updated_at).toBe(created_at);
    record.origin.status = 'verified';
    store.saveArtifactBinding(statePath, record);
    expect(read(1)).toEqual(record);
    // Both times come from the same clock reading, and `created_at` survives the second save.
    expect(record.origin).toMatchObject({ created_at, verified_at: record.origin.updated_at });
  });

  test('never overwrites what somebody else wrote', () => {
    saved(1);
    // Both copies carry revision 1. Saving `theirs` moves the row to 2, so `mine` no longer
    // matches.
    const [mine, theirs] = [read(1), read(1)];
    store.saveArtifactBinding(statePath, theirs);
    expect(() => store.saveArtifactBinding(statePath, mine)).toThrow('artifact_binding_conflict');
    // A record that was neither read nor saved has no revision, which can't match an existing row.
    expect(() => store.saveArtifactBinding(statePath, binding(1))).toThrow('artifact_binding_conflict');
  });

  test.each([
    ['session', { session_id: 'another' }],
    ['device', { device_id: 'e'.repeat(32) }],
    ['tenant', { tenant_key: 'another' }],
    ['conversation', { work_context: { runtime: 'codex' } }],
    ['proof', { origin: { id: idOf(1), status: 'pending', proof: 'another' } }],
  ] satisfies [string, Partial<ArtifactBinding>][])('keeps the %s of a binding', (_name, change) => {
    const previous = saved(1);
    // Passing `previous` supplies the right revision, so only the changed member can cause the
    // conflict.
    const save = () => store.saveArtifactBinding(statePath, binding(1, change), previous);
    expect(save).toThrow('artifact_binding_conflict');
  });

  test('never leaves "disabled"', () => {
    const record = saved(1);
    record.origin.status = 'disabled';
    store.saveArtifactBinding(statePath, record);
    // Saving "disabled" over "disabled" is allowed; only the way back to another status fails.
    store.saveArtifactBinding(statePath, record);
    record.origin.status = 'verified';
    expect(() => store.saveArtifactBinding(statePath, record)).toThrow('artifact_binding_disabled');
    // This list selects by status, the managed one below doesn't.
    expect(store.listArtifactBindings(statePath, device)).toEqual([]);
    expect(store.listManagedArtifactBindings(statePath, device)).toHaveLength(1);
  });

  test('replaces a binding only as it was read', () => {
    const old = saved(1);
    const fresh = binding(1, { device_id: 'e'.repeat(32), origin: { id: idOf(9), status: 'pending' } });
    // Raises the row to revision 2 while `old` stays at 1, so the delete in the first replacement
    // matches no row.
    store.saveArtifactBinding(statePath, read(1));
    expect(() => store.replaceArtifactBinding(statePath, fresh, old)).toThrow('artifact_binding_conflict');
    store.replaceArtifactBinding(statePath, fresh, read(1));
    expect(read(1)).toBeNull();
    expect(read(9)).toEqual(fresh);
  });
});

test('lists in pages by the bytes of the external ids', () => {
  // The external ids differ only in the number at their end, and as text "10" sorts before "2",
  // and "2" before "9". With two to a page, 9 is left for the second.
  for (const number of [9, 10, 2]) saved(number);
  const page = (after?: string) =>
    store.listManagedArtifactBindings(statePath, device, after, 2).map(({ object }) => object.native_id);
  expect(page()).toEqual(['10', '2']);
  // The id given as `after` is itself excluded.
  expect(page(artifactIdentity('github', 'issue', 2).externalId)).toEqual(['9']);
});

describe('deleting', () => {
  test('takes all bindings or none', () => {
    saved(1);
    const begin = (...numbers: number[]) => store.beginArtifactDeletions(statePath, device, numbers.map(idOf));
    // Binding 1 is already deleted when 2 turns out to be missing. The rollback brings it back, as
    // the next line checks.
    expect(() => begin(1, 2)).toThrow('relationship_not_found');
    expect(read(1)).not.toBeNull();
    saved(2);
    // The repeated 2 counts once, and the jobs keep the order of first mention.
    const jobs = begin(2, 1, 2);
    expect(jobs.map(({ binding_id }) => binding_id)).toEqual([idOf(2), idOf(1)]);
    // A second request for the same binding returns the existing job instead of failing.
    expect(begin(1)).toEqual([jobs[1]]);
  });

  test('is final for the artifact and for the id', () => {
    const record = saved(1);
    store.beginArtifactDeletion(statePath, device, idOf(1));
    expect(() => store.saveArtifactBinding(statePath, record)).toThrow('relationship_deleted');
    // Another artifact under the deleted id: a match on either the key or the id is enough to
    // refuse.
    const elsewhere = binding(2, { origin: { id: idOf(1), status: 'pending' } });
    expect(() => store.saveArtifactBinding(statePath, elsewhere)).toThrow('relationship_deleted');
  });

  test('keeps what the service needs until it is done, and the id for good', () => {
    saved(1);
    const { request } = store.beginArtifactDeletion(statePath, device, idOf(1));
    // The title is not among the members that are sent.
    const { title: _, ...object } = binding(1).object;
    expect(JSON.parse(request!)).toEqual({
      version: 1,
      binding_id: idOf(1),
      object,
      proof: 'proof 1',
      url: object.url,
      locally_verified: false,
    });
    // Gives the remote completion below an error to clear.
    store.artifactDeletionError(statePath, device, idOf(1), 'relationship_cleanup_pending');
    // Without the last argument only the local half is marked, and the request stays for the
    // service.
    store.finishArtifactDeletion(statePath, device, idOf(1));
    store.finishArtifactDeletion(statePath, device, idOf(1), true);
    const done = { request: null, error: '', local_complete: 1, remote_complete: 1 };
    expect(store.listArtifactDeletions(statePath, device)).toMatchObject([done]);
    // The row outlives its request, which is how the id stays known as deleted.
    expect(store.deletedBindingIDs(statePath, device)).toEqual(new Set([idOf(1)]));
  });
});

describe('a store that is not ours', () => {
  const file = () => store.artifactDatabaseFile(statePath);

  test('is no link to somewhere else', () => {
    // The link will lead to a proper database, so the refusal is due to the link alone.
    saved(1);
    renameSync(file(), `${file()}.moved`);
    symlinkSync(`${file()}.moved`, file());
    expect(() => read(1)).toThrow('artifact_storage_permissions');
  });

  test('is not one of a newer version, nor one that contradicts itself', () => {
    saved(1);
    const db = new SQLite(file());
    // Changes the column but not the payload, which still says "pending"; decoding compares the
    // two.
    db.exec(`UPDATE artifact_bindings SET status = 'verified'`);
    expect(() => read(1)).toThrow('artifact_storage_corrupt');
    // The version is checked before any row is read, so this failure now takes the place of the
    // corrupt one.
    db.pragma('user_version = 2');
    db.close();
    expect(() => read(1)).toThrow('artifact_storage_upgrade_required');
  });
});

test('reading leaves the file as it is', () => {
  saved(1);
  const before = statSync(store.artifactDatabaseFile(statePath));
  read(1);
  expect(before.mode & 0o777).toBe(0o600);
  // The change time moves with content and with permissions, so opening and preparing an existing
  // file may alter neither.
  expect(statSync(store.artifactDatabaseFile(statePath)).ctimeMs).toBe(before.ctimeMs);
});
