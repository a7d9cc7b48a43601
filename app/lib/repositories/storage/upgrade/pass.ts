/*
 * Decides before any work whether the domain databases can be used as they are, and raises them
 * step by step if not. `ensure` returns at once when nothing is to be done; otherwise it completes
 * the caller's map of connections and passes them on. Versions and layouts are checked first, then
 * every file is brought to version 2, then the later steps follow in their order. Jobs that span
 * more than one transaction are kept in the control database, from where a later process takes
 * them up.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import application from '../../../../../package.json' with { type: 'json' };
import { Failure } from '../../../contracts/failure.js';
import {
  domainCompatibility,
  domains,
  laterSteps,
  type Domain,
  type DomainStep,
} from '../../../storage-migrations/sqlite/index.js';
import { readJob, storeJob, versionOf, type Job } from '../coordination.js';
import { domainFile } from '../files.js';
import type { GateContext, GateOptions } from '../gate-context.js';
import { openDomainFile, statement, transaction } from '../sqlite.js';
import { backupsFolder, copyDatabase, fileDigest, flush } from './backups.js';
import { reachBaseline, type BaselineJob } from './baseline.js';
import { isCurrent } from './current.js';
import { tableNames, verifyLayout } from './layout.js';
import { recordStep } from './ledger.js';
import { verifyDB, verifyFiles, verifyReferences } from './verify.js';

/** Connections of one gate entry that nobody works with right now. They are closed with the gate. */
export type OpenStores = Map<Domain, Database>;

/**
 * Runs before the work of every outermost gate entry: refuses files that aren't what they say,
 * brings the others up to date and finishes what an earlier process left half done.
 */
export function ensure(context: GateContext, options: GateOptions, open: OpenStores): void {
  const { statePath, control, namespace_id } = context;
  const file = (domain: Domain) => domainFile(statePath, domain);
  const current = (domain: Domain) => isCurrent(file(domain), domain, namespace_id, open);
  // An unfinished job counts even when every file is current: a process may have ended after a
  // step's commit but before its job was marked complete.
  if (!options.verify && unfinishedJobs(control).length === 0 && domains.every(current)) return;

  for (const domain of domains) if (!open.has(domain)) open.set(domain, openDomainFile(file(domain)));
  bringUpToDate(context, Object.fromEntries(open) as Record<Domain, Database>, options);
}

function bringUpToDate(context: GateContext, files: Record<Domain, Database>, options: GateOptions): void {
  const { control, namespace_id } = context;
  // An empty string falls back to the package's version too, which `??` would let through.
  const applicationVersion = options.applicationVersion || application.version;
  const versions = domains.map((domain) => versionOf(files[domain]));
  // All versions are judged before any file is changed, so one file that is too new stops the pass
  // while the others are still untouched.
  domains.forEach((domain, index) => {
    const version = versions[index]!;
    if (version < 0 || version > domainCompatibility[domain].read_max) {
      throw new Failure('domain_storage_upgrade_required');
    }
  });
  domains.forEach((domain, index) => {
    const db = files[domain];
    const version = versions[index]!;
    // Version 0 is accepted only for a file without tables, which is a new one. Tables without a
    // version fit no known layout.
    if (version > 0) verifyLayout(db, domain, version, namespace_id);
    else if (tableNames(db).length > 0) throw new Failure('domain_storage_layout_mismatch');
    // SQLite can't switch to WAL inside a transaction, so this comes before the first one begins.
    db.pragma('journal_mode = WAL');
  });

  const unfinished = unfinishedJobs(control);
  const behind = versions.some((version) => version < 2);
  if (behind || unfinished.includes('migrate-v2')) {
    const job = readJob<BaselineJob>(control, 'migrate-v2');
    // A completed job and a file below version 2 contradict each other, for example when an old
    // file was put back. Going on would run the job over an unknown state.
    if (job?.phase === 'complete') throw new Failure('domain_storage_layout_mismatch');
    reachBaseline(context, files, job, applicationVersion, options.onProgress);
  }

  for (const step of laterSteps) {
    const db = files[step.domain];
    // Read anew and not taken from `versions`, because the baseline and earlier steps of this loop
    // have raised it since. A file already at 3 skips the step from 2 to 3.
    if (versionOf(db) !== step.from_version) continue;
    const backup = step.migration_id === 'events-v2-v3' ? backUpEvents(context, db, step) : undefined;
    // The checks run before the commit, on what the step has just made, and the layout is compared
    // with the version that `recordStep` has set. The step that needs a backup also has its whole
    // file verified.
    transaction(db, () => {
      step.apply?.(db);
      recordStep(db, step, applicationVersion);
      verifyLayout(db, step.domain, step.to_version, namespace_id);
      if (backup) verifyDB(db, step.domain, namespace_id);
    });
    options.onProgress?.({ phase: step.phase, domain: step.domain });
    // The job lives in another database than the step and can't share its commit. Marked any
    // earlier, it would claim a step that might still fail.
    if (backup) storeJob(control, { ...backup, phase: 'complete' });
  }
  // The step was committed, and the process ended before it could say so.
  if (unfinished.includes(eventsTask)) {
    storeJob(control, { ...readJob(control, eventsTask)!, phase: 'complete' });
  }

  // This comes last because the references span the files, and the version of the events file
  // decides where observations are looked up.
  if (options.verify) {
    verifyFiles(files, namespace_id, options.onProgress);
    verifyReferences(files);
  }
}

/** A clearing that was stopped holds up no reader. */
export function unfinishedJobs(control: Database): string[] {
  // `IS NOT` treats NULL as a value: a payload without a phase counts as unfinished, where `<>`
  // would silently leave it out.
  const open = `SELECT id FROM operations WHERE json_extract(payload, '$.phase') IS NOT 'complete'
    AND json_extract(payload, '$.kind') IS NOT 'clear_history' ORDER BY rowid`;
  return statement<[], string>(control, open).pluck().all();
}

const eventsTask = 'migrate-events-v3';

interface EventsTask extends Job {
  file: string;
  digest: string;
  checksum: string;
}

/**
 * Returns the one backup that belongs to this step, made now or by an earlier process. A stored
 * task is taken up again and not replaced, so a second try still relies on the copy made by the
 * first.
 */
function backUpEvents({ statePath, control }: GateContext, db: Database, step: DomainStep): EventsTask {
  let task = readJob<EventsTask>(control, eventsTask);
  if (task?.phase === 'complete') throw new Failure('domain_storage_layout_mismatch');
  if (!task) {
    const folder = backupsFolder(statePath);
    // The random part keeps a copy whose task was never stored from standing in the way of the
    // next try.
    const file = join(folder, `events-v2-${randomUUID()}.sqlite`);
    copyDatabase(db, file);
    flush(folder);
    task = { id: eventsTask, phase: 'backed_up', file, digest: fileDigest(file), checksum: step.checksum };
    // Stored only after the copy and its digest are complete, so a task never names a half-made
    // file.
    storeJob(control, task);
  }
  // Holds for a resumed task as well: the step must have the checksum the copy was made for, and
  // the copy must still have its digest.
  if (task.checksum !== step.checksum || fileDigest(task.file) !== task.digest) {
    throw new Failure('domain_backup_invalid');
  }
  return task;
}
