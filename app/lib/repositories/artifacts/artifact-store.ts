import type { Database } from 'better-sqlite3';
import type {
  ArtifactBinding,
  ArtifactBindingStore,
  ArtifactDeletion,
} from '../../contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../contracts/failure.js';
import { verifyArtifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import { bindingRequest } from '../../domain/artifacts/binding-request.js';
import { sameRuntimeConversation } from '../../domain/artifacts/runtime-conversation.js';
import { pick } from '../../domain/facts.js';
import { createFileMemory } from '../../host/file-memory.js';
import { statement, transaction } from '../storage/sqlite.js';
import { artifactDatabase, artifactDatabaseFile } from './artifact-database.js';

/*
 * Which conversation gets an artifact's feedback. It is written here before any service hears of it,
 * so that a request with an unknown outcome is repeated and never made anew.
 */

export { artifactDatabaseFile };

interface Row {
  object_key: string;
  binding_id: string;
  device_id: string;
  status: string;
  revision: number;
  payload: string;
}

/** The revision of the row that a record was read from or saved to. */
const revisions = new WeakMap<ArtifactBinding, number>();

export function readArtifactBinding(statePath: string, object: unknown): ArtifactBinding | null {
  const { externalId } = verifyArtifactIdentity(object);
  return artifactDatabase(statePath, (db) => bindingOf(db, externalId));
}

export function readArtifactBindingByID(statePath: string, id: string): ArtifactBinding | null {
  return artifactDatabase(statePath, (db) => {
    const row = statement<[string], Row>(db, 'SELECT * FROM artifact_bindings WHERE binding_id = ?').get(id);
    return row ? decode(row) : null;
  });
}

/** Who gets the feedback on these artifacts, by their external ids. */
export function verifiedBindingIDs(
  statePath: string,
  device: string,
  artifacts: readonly unknown[],
): Map<unknown, string> {
  const verified = `SELECT object_key, binding_id FROM artifact_bindings
    WHERE object_key IN (SELECT value FROM json_each(?)) AND device_id = ? AND status = 'verified'`;
  return artifactDatabase(statePath, (db) => {
    const rows = statement<[string, string], Row>(db, verified).all(JSON.stringify(artifacts), device);
    return new Map(rows.map(({ object_key, binding_id }) => [object_key, binding_id]));
  });
}

/* Whoever looks for unfinished work does so all day, and mostly nothing has changed. */
const rememberedBindings = createFileMemory<Row[]>();
const rememberedRequests = createFileMemory<ArtifactDeletion[]>();
const rememberedFormer = createFileMemory<Map<unknown, string>>();

/**
 * What earlier identities of this computer have linked, by external id. Feedback on it reaches nobody until the same
 * conversation links it again. Whoever asks can do without an answer.
 */
export function formerBindingIDs(statePath: string, device: string): ReadonlyMap<unknown, string> {
  const former = `SELECT object_key, binding_id FROM artifact_bindings
    WHERE device_id <> ? AND status NOT IN ('disabling', 'disabled')`;
  try {
    return rememberedFormer([artifactDatabaseFile(statePath)], device, () =>
      artifactDatabase(statePath, (db) => {
        const rows = statement<[string], Row>(db, former).all(device);
        return new Map(rows.map(({ object_key, binding_id }) => [object_key, binding_id]));
      }),
    );
  } catch {
    return new Map();
  }
}

/** Those that may still route feedback; on request only one platform's, or those that the service hasn't settled yet. */
export function listArtifactBindings(
  statePath: string,
  device: string,
  { pendingOnly = false, provider = '*' } = {},
): ArtifactBinding[] {
  const statuses = ['pending', 'disabling', ...(pendingOnly ? [] : ['verified', 'needs_attention'])];
  const active = `SELECT * FROM artifact_bindings
    WHERE device_id = ? AND status IN (SELECT value FROM json_each(?)) AND object_key GLOB ? ORDER BY object_key`;
  const wanted = [device, JSON.stringify(statuses), `artifact:v1:${provider}:*`];
  const rows = rememberedBindings([artifactDatabaseFile(statePath)], wanted.join(), () =>
    artifactDatabase(statePath, (db) => statement<string[], Row>(db, active).all(...wanted)),
  );
  return rows.map(decode);
}

export const listManagedArtifactBindings: ArtifactBindingStore['listManagedArtifactBindings'] = (
  statePath,
  device,
  after = '',
  limit = -1,
) => {
  // The plus keeps SQLite on the primary key, so that a page needs no sorting.
  const next = `SELECT * FROM artifact_bindings
    WHERE +device_id = ? AND object_key > ? ORDER BY object_key LIMIT ?`;
  return artifactDatabase(statePath, (db) =>
    statement<[string, string, number], Row>(db, next).all(device, after, limit).map(decode),
  );
};

/** Saves over the row as `previous` knew it; whatever was written since makes it fail. */
export function saveArtifactBinding(statePath: string, record: ArtifactBinding, previous = record): void {
  const key = verifyArtifactIdentity(record.object).externalId;
  artifactDatabase(statePath, (db) =>
    transaction(db, () => {
      if (isRevoked(db, key, record.origin.id)) throw new Failure('relationship_deleted');
      const current = bindingOf(db, key);
      if (!current) {
        if (revisions.has(previous)) throw new Failure('artifact_local_binding_missing');
        return insert(db, key, record);
      }
      if (!sameBinding(current, record) || revisions.get(current) !== revisions.get(previous)) {
        throw new Failure('artifact_binding_conflict');
      }
      const { status } = record.origin;
      if (current.origin.status === 'disabled' && status !== 'disabled') {
        throw new Failure('artifact_binding_disabled');
      }
      if (status !== current.origin.status) setTimes(record);
      const revision = revisions.get(current)! + 1;
      const update = 'UPDATE artifact_bindings SET status = ?, revision = ?, payload = ? WHERE object_key = ?';
      statement(db, update).run(status, revision, JSON.stringify(record), key);
      revisions.set(record, revision);
    }),
  );
}

/** Puts a binding of this device in the place of one whose device key is lost. */
export function replaceArtifactBinding(statePath: string, record: ArtifactBinding, previous: ArtifactBinding): void {
  const key = verifyArtifactIdentity(record.object).externalId;
  artifactDatabase(statePath, (db) =>
    transaction(db, () => {
      if (isRevoked(db, key, record.origin.id)) throw new Failure('relationship_deleted');
      const known = 'DELETE FROM artifact_bindings WHERE object_key = ? AND binding_id = ? AND revision = ?';
      const { changes } = statement(db, known).run(key, previous.origin.id, revisions.get(previous));
      if (changes === 0) throw new Failure('artifact_binding_conflict');
      insert(db, key, record);
    }),
  );
}

export const beginArtifactDeletion: ArtifactBindingStore['beginArtifactDeletion'] = (statePath, device, binding) =>
  beginArtifactDeletions(statePath, device, [binding])[0]!;

/** Takes the bindings out of service, all or none. From here on they can't come back. */
export const beginArtifactDeletions: ArtifactBindingStore['beginArtifactDeletions'] = (statePath, device, bindings) =>
  artifactDatabase(statePath, (db) =>
    transaction(db, () =>
      [...new Set(bindings)].map((id) => {
        const begun = deletionJob(db, device, id);
        if (begun) return begun;
        const own = 'DELETE FROM artifact_bindings WHERE binding_id = ? AND device_id = ? RETURNING *';
        const row = statement<[string, string], Row>(db, own).get(id, device);
        if (!row) throw new Failure('relationship_not_found');
        return addDeletionJob(db, decode(row));
      }),
    ),
  );

/** Whether the user has ended this binding, or a later one of the artifact: no conversation can bind it again. */
export const isUnlinked = (statePath: string, key: string, id: string): boolean =>
  artifactDatabase(statePath, (db) => isRevoked(db, key, id));

/** Deleted for good, whether or not the service knows yet. Agents may bind the artifacts of damaged ones again. */
export function deletedBindingIDs(statePath: string, device: string): Set<string> {
  return new Set(listArtifactDeletions(statePath, device).map(({ binding_id }) => binding_id));
}

/** Every look at a relationship asks for them. */
const rememberedDeletions = createFileMemory<ArtifactDeletion[]>();

export function listArtifactDeletions(statePath: string, device: string): ArtifactDeletion[] {
  const own = 'SELECT * FROM artifact_deletions WHERE device_id = ? ORDER BY binding_id';
  return rememberedDeletions([artifactDatabaseFile(statePath)], device, () =>
    artifactDatabase(statePath, (db) => statement<[string], ArtifactDeletion>(db, own).all(device)),
  );
}

/** What the service hasn't confirmed yet, for earlier identities of this computer too. */
export function unconfirmedArtifactDeletions(statePath: string): ArtifactDeletion[] {
  const open = 'SELECT * FROM artifact_deletions WHERE request IS NOT NULL ORDER BY binding_id';
  return rememberedRequests([artifactDatabaseFile(statePath)], '', () =>
    artifactDatabase(statePath, (db) => statement<[], ArtifactDeletion>(db, open).all()),
  );
}

export function finishArtifactDeletion(statePath: string, device: string, binding: string, remote = false): void {
  const done = remote ? "remote_complete = 1, request = NULL, error = ''" : 'local_complete = 1';
  change(statePath, `UPDATE artifact_deletions SET ${done} WHERE binding_id = ? AND device_id = ?`, binding, device);
}

export function artifactDeletionError(statePath: string, device: string, binding: string, error: string): void {
  const failed = 'UPDATE artifact_deletions SET error = ? WHERE binding_id = ? AND device_id = ?';
  change(statePath, failed, error, binding, device);
}

function change(statePath: string, sql: string, ...values: string[]): void {
  artifactDatabase(statePath, (db) => statement(db, sql).run(...values));
}

function bindingOf(db: Database, key: string): ArtifactBinding | null {
  const row = statement<[string], Row>(db, 'SELECT * FROM artifact_bindings WHERE object_key = ?').get(key);
  return row ? decode(row) : null;
}

function decode(row: Row): ArtifactBinding {
  const record = JSON.parse(row.payload) as ArtifactBinding;
  const { externalId } = verifyArtifactIdentity(record.object);
  const { id, status } = record.origin;
  const agrees =
    externalId === row.object_key &&
    id === row.binding_id &&
    status === row.status &&
    record.device_id === row.device_id;
  if (!agrees) throw new Failure('artifact_storage_corrupt');
  revisions.set(record, row.revision);
  return record;
}

function isRevoked(db: Database, key: string, id: string): boolean {
  const revoked = 'SELECT 1 FROM artifact_revocations WHERE object_key = ? OR binding_id = ?';
  return statement(db, revoked).get(key, id) !== undefined;
}

function sameBinding(saved: ArtifactBinding, record: ArtifactBinding): boolean {
  return (
    saved.origin.id === record.origin.id &&
    saved.origin.proof === record.origin.proof &&
    saved.device_id === record.device_id &&
    saved.session_id === record.session_id &&
    saved.agent_id === record.agent_id &&
    saved.tenant_key === record.tenant_key &&
    sameRuntimeConversation(saved.work_context, record.work_context)
  );
}

function insert(db: Database, key: string, record: ArtifactBinding): void {
  setTimes(record);
  record.origin.created_at ??= record.origin.updated_at;
  const { id, status } = record.origin;
  const values = [key, id, record.device_id, status, 1, JSON.stringify(record)];
  statement(db, 'INSERT INTO artifact_bindings VALUES (?, ?, ?, ?, ?, ?)').run(values);
  revisions.set(record, 1);
}

const statusTimes = {
  verified: 'verified_at',
  disabling: 'disable_requested_at',
  disabled: 'disabled_at',
} as const;

function setTimes({ origin }: ArtifactBinding): void {
  const now = Date.now();
  origin.updated_at = now;
  const time = statusTimes[origin.status as keyof typeof statusTimes];
  if (time) origin[time] ??= now;
}

function deletionJob(db: Database, device: string, binding: string): ArtifactDeletion | undefined {
  const job = 'SELECT * FROM artifact_deletions WHERE binding_id = ? AND device_id = ?';
  return statement<[string, string], ArtifactDeletion>(db, job).get(binding, device);
}

const sentMembers = ['identity_version', 'provider', 'instance', 'kind', 'native_id', 'externalId', 'url'] as const;

export const endingRequest = (record: Parameters<typeof bindingRequest>[0]): string =>
  JSON.stringify(bindingRequest(record, pick(record.object, sentMembers)));

/** Keeps what the service needs to end the binding, and nothing of its conversation. */
function addDeletionJob(db: Database, record: ArtifactBinding): ArtifactDeletion {
  const { device_id, object, origin } = record;
  const revoke = 'INSERT INTO artifact_revocations VALUES (?, ?, ?, ?)';
  statement(db, revoke).run(object.externalId, origin.id, device_id, Date.now());
  const add = 'INSERT INTO artifact_deletions (binding_id, device_id, object_key, request) VALUES (?, ?, ?, ?)';
  statement(db, add).run(origin.id, device_id, object.externalId, endingRequest(record));
  return deletionJob(db, device_id, origin.id)!;
}
