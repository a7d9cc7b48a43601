/*
 * Takes the domain databases of one store from version 0 or 1 to version 2, under a job record
 * that lets a later call carry on. A new job first copies each file and notes the copy's checksum;
 * the job is stored before any file changes. Each domain is then created or rebuilt in a
 * transaction of its own, and the files are checked together at the end. A failure on the way is
 * noted in the job and thrown on, and the phase stays `backed_up` until that last check has
 * passed.
 */
import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import SQLite, { type Database } from 'better-sqlite3';
import { codeOf, Failure } from '../../../contracts/failure.js';
import { upgradeV1 } from '../../../data-contracts/index.js';
import {
  createDomainSchema,
  domainMigrations,
  domains,
  domainTables,
  type Domain,
} from '../../../storage-migrations/sqlite/index.js';
import { storeJob, versionOf, type Job } from '../coordination.js';
import type { GateContext, Progress } from '../gate-context.js';
import { transaction } from '../sqlite.js';
import { backupsFolder, copyDatabase, fileDigest, flush, makeFolder, removedIfFails } from './backups.js';
import { recordStep } from './ledger.js';
import { verifyDB, verifyFiles, verifyReferences } from './verify.js';

export interface BaselineJob extends Job {
  id: 'migrate-v2';
  kind: 'migrate_domains';
  namespace_id: string;
  started_at_ms: number;
  phase: 'backed_up' | 'complete';
  engine_version: string;
  application_version: string;
  target_versions: Record<Domain, number>;
  /**
   * Kept as a record: whether a domain still needs work is read from its file.
   */
  domain_progress: Partial<Record<Domain, number>>;
  backup_manifest: BackupEntry[];
  manifests: typeof domainMigrations;
  completed_at_ms?: number;
  error_code?: string;
}

interface BackupEntry {
  domain: Domain;
  file: string;
  version: number;
  checksum: string;
  revisions: { device: string; revision: number }[];
}

/** Brings all three files to version 2 together, from one set of backups, however often it is interrupted. */
export function reachBaseline(
  { statePath, control, namespace_id }: GateContext,
  files: Record<Domain, Database>,
  unfinished: BaselineJob | undefined,
  applicationVersion: string,
  onProgress?: (progress: Progress) => void,
): void {
  // An unfinished job keeps its first backups. Planning again after an interruption would back up
  // files that are partly converted.
  const job = unfinished ?? plan(statePath, namespace_id, files, applicationVersion);
  if (!unfinished) storeJob(control, job);
  for (const domain of domains) {
    // A stored job may come from a build with other migrations. A domain missing from its
    // manifests fails too, as `undefined` equals no checksum.
    if (job.manifests[domain]?.checksum !== domainMigrations[domain].checksum) {
      throw new Failure('domain_storage_checksum_mismatch');
    }
  }
  // Hashed again on each call, before any file is changed. This stands outside the `try`, so a
  // failure here is not written to the job.
  for (const { file, checksum } of job.backup_manifest) {
    if (fileDigest(file) !== checksum) throw new Failure('domain_backup_invalid');
  }

  try {
    for (const domain of domains) {
      const db = files[domain];
      const version = versionOf(db);
      // If the process ends between a commit and `storeJob`, the file says 2 while
      // `domain_progress` lacks the domain. The next call skips the conversion and just catches up
      // the record.
      if (version < 2) {
        transaction(db, () => {
          if (version === 0) initialize(db, domain, namespace_id);
          else rebuild(db, domain, namespace_id);
          // In the same transaction as the tables, so that the ledger and the layout can't
          // disagree after an interruption.
          recordStep(db, { ...domainMigrations[domain], from_version: version }, applicationVersion);
        });
        onProgress?.({ phase: 'domain_committed', domain });
      }
      job.domain_progress[domain] = 2;
      storeJob(control, job);
    }
    // Also runs when all domains were skipped, since an earlier call may have ended after the last
    // commit but before this check.
    verifyFiles(files, namespace_id);
    verifyReferences(files);
    // Left by an earlier failed attempt; the spread below would carry it into the completed job.
    delete job.error_code;
    storeJob(control, { ...job, phase: 'complete', completed_at_ms: Date.now() } as BaselineJob);
  } catch (error) {
    storeJob(control, { ...job, error_code: codeOf(error) } as BaselineJob);
    throw error;
  }
}

function plan(
  statePath: string,
  namespace_id: string,
  files: Record<Domain, Database>,
  application_version: string,
): BaselineJob {
  const backups = backupsFolder(statePath);
  const folder = makeFolder(join(backups, randomUUID()));
  // The random folder name keeps clear of what an interrupted plan left behind. If one copy fails,
  // the whole folder goes, including the copies already made.
  const backup_manifest = removedIfFails(folder, () =>
    domains.map((domain) => backUp(files[domain], domain, join(folder, `${domain}.sqlite`))),
  );
  // From the inside out, so that each new name is on disk before the job refers to it. The copies
  // themselves were flushed by `copyDatabase`.
  for (const path of [folder, backups, dirname(backups)]) flush(path);
  return {
    id: 'migrate-v2',
    kind: 'migrate_domains',
    namespace_id,
    started_at_ms: Date.now(),
    phase: 'backed_up',
    engine_version: files.agents.prepare<[], string>('SELECT sqlite_version()').pluck().get()!,
    application_version,
    target_versions: { agents: 2, events: 2, relations: 2 },
    domain_progress: {},
    backup_manifest,
    manifests: domainMigrations,
  };
}

function backUp(db: Database, domain: Domain, file: string): BackupEntry {
  copyDatabase(db, file);
  const copy = new SQLite(file);
  try {
    if (copy.pragma('integrity_check', { simple: true }) !== 'ok') throw new Failure('domain_backup_invalid');
  } finally {
    copy.close();
  }
  const version = versionOf(db);
  const revisions = `SELECT device, json_extract(payload, '$.revision') AS revision FROM metadata`;
  return {
    domain,
    file,
    version,
    checksum: fileDigest(file),
    revisions: version > 0 ? db.prepare<[], BackupEntry['revisions'][number]>(revisions).all() : [],
  };
}

export function initialize(db: Database, domain: Domain, namespace_id: string): void {
  createDomainSchema(db, domain);
  db.prepare('INSERT INTO domain_identity VALUES (?)').run(namespace_id);
}

type Row = { device: string; id: string; payload: string };

/** Converts a version-1 file in place. Nothing is dropped before every record has been converted. */
function rebuild(db: Database, domain: Domain, namespace_id: string): void {
  const recordTables = [...domainTables[domain], 'metadata'];
  // Holds all converted records in memory, so a record that fails to parse or convert stops the
  // rebuild while the old tables still stand.
  const converted = recordTables.map((table) => {
    const rows = db.prepare<[], Row>(`SELECT device, id, payload FROM ${table}`).all();
    const convert = ({ device, id, payload }: Row) => {
      const record: unknown = upgradeV1(table, JSON.parse(payload), { namespace_id, device });
      return { device, id, payload: JSON.stringify(record) };
    };
    return { table, rows: rows.map(convert) };
  });
  const progress = db.prepare('SELECT device, id, fingerprint, status FROM source_progress').raw().all() as string[][];

  // Children go before their parents.
  for (const table of [...recordTables, 'source_progress'].reverse()) db.exec(`DROP TABLE ${table}`);
  // The new tables reuse the old names, so this has to follow the drops.
  initialize(db, domain, namespace_id);

  const insertProgress = db.prepare('INSERT INTO source_progress VALUES (?, ?, ?, ?)');
  // Raw rows keep the order of the SELECT, which has to match the positional values here. Progress
  // is carried over unconverted.
  for (const row of progress) insertProgress.run(...row);
  // Goes forward through the list that was dropped in reverse, so parents are in place before
  // their children.
  for (const { table, rows } of converted) {
    const insert = db.prepare(`INSERT INTO ${table} (device, id, payload) VALUES (?, ?, ?)`);
    for (const { device, id, payload } of rows) insert.run(device, id, payload);
  }
  for (const [table, count] of [
    ...converted.map(({ table, rows }) => [table, rows.length] as const),
    ['source_progress', progress.length] as const,
  ]) {
    // With 40 rows read and 39 found here, this throws inside the caller's transaction, before the
    // step is recorded.
    const now = db.prepare<[], number>(`SELECT count(*) FROM ${table}`).pluck().get();
    if (now !== count) throw new Failure('domain_migration_count_mismatch');
  }
  verifyDB(db, domain, namespace_id);
}
