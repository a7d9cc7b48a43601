import { randomUUID } from 'node:crypto';
import { lstat, mkdir, open, readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { sha256 } from '../../domain/facts.js';
import { isRecord, parseJSON } from '../../domain/json.js';
import { readIfPresent, setAside, syncFolder, unlessMissing } from '../files.js';

interface StartupMigrationOptions {
  applicationVersion?: string;
  /** Verifies and migrates the SQLite stores of every account below the data folder. */
  migrateAccounts: (root: string, options: { applicationVersion?: string }) => Promise<void> | void;
  log: Log;
}

/** The JSON state domains and the versions that this build knows. */
const stateDomains: Readonly<Record<string, number>> = {
  configuration: 1,
  rules: 1,
  execution: 1,
  notifications: 1,
  history: 1,
};

interface Step {
  id: string;
  domain: string;
  latest: number;
  matches: (file: string) => boolean;
  transform: (value: any) => Record<string, unknown>;
}

const startupMigrationSteps: readonly Step[] = [
  {
    id: 'execution-v0-v1',
    domain: 'execution',
    latest: 1,
    matches: (file) => /^spaces\/[0-9a-f]{64}\/bridge\.json\.(?:state|notifications)$/.test(file),
    transform(value) {
      const finished = (result: unknown) => isRecord(result) && /^(?:ack|fail|uncertain)$/.test(String(result.action));
      if (!isRecord(value.links) || !isRecord(value.results) || !Object.values(value.results).every(finished)) {
        throw new Failure('invalid_execution_storage');
      }
      return { ...value, version: 1 };
    },
  },
];

interface Transaction {
  version: 1;
  id: string;
  files: { file: string; step: string; before: string; after: string }[];
}

/**
 * Brings the data folder to the versions of this build. Whatever it started is carried forward
 * by the next run; there is no way back. The application's lock on the folder keeps any other run out.
 */
export async function runStartupMigrations(
  root: string,
  { applicationVersion, migrateAccounts, log }: StartupMigrationOptions,
): Promise<{ ready: true; migrated: number }> {
  const upgrade = join(root, '.upgrade');
  await mkdir(upgrade, { recursive: true, mode: 0o700 });
  await migrateAccounts(root, { applicationVersion });

  const schemaFile = join(upgrade, 'schema.json');
  const transactionFile = join(upgrade, 'transaction.json');
  const schema = await readJSON(schemaFile);
  if (schema !== undefined) checkSchema(schema);
  const unfinished = await readJSON(transactionFile);
  const current = Object.entries(stateDomains).every(([domain, version]) => schema?.domains[domain] === version);
  if (unfinished === undefined && applicationVersion && schema?.applicationVersion === applicationVersion && current) {
    return { ready: true, migrated: 0 };
  }

  let migrated = 0;
  if (unfinished !== undefined) {
    migrated += await apply(root, upgrade, unfinished);
    await rm(transactionFile);
  }
  // Also after an unfinished one: an older version may have planned it, without this version's steps.
  const planned = await plan(root, upgrade, log);
  if (planned) migrated += await apply(root, upgrade, planned);
  await durableWrite(schemaFile, { version: 1, domains: stateDomains, applicationVersion });
  await rm(transactionFile, { force: true });
  return { ready: true, migrated };
}

function checkSchema(schema: any): void {
  const known = ([domain, version]: [string, unknown]) =>
    Object.hasOwn(stateDomains, domain) && isVersion(version, 1, stateDomains[domain]!);
  if (schema?.version !== 1 || !isRecord(schema.domains) || !Object.entries(schema.domains).every(known)) {
    throw new Failure('storage_version_unsupported');
  }
}

interface Change {
  file: string;
  step: string;
  before: Buffer;
  after: Buffer;
}

/** Works out every change and writes it aside. With the transaction file in place, there is only forward. */
async function plan(root: string, upgrade: string, log: Log): Promise<Transaction | undefined> {
  const changes: Change[] = [];
  for (const file of await collectFiles(root)) {
    const change = await changeOf(root, file, log);
    if (change) changes.push(change);
  }
  if (changes.length === 0) return undefined;
  const transaction: Transaction = { version: 1, id: randomUUID(), files: [] };
  const folder = join(upgrade, transaction.id);
  await mkdir(folder, { mode: 0o700 });
  for (const [index, { file, step, before, after }] of changes.entries()) {
    await durableWrite(join(folder, `${index}.backup`), before);
    await durableWrite(join(folder, `${index}.next`), after);
    transaction.files.push({ file, step, before: sha256(before), after: sha256(after) });
  }
  await durableWrite(join(upgrade, 'transaction.json'), transaction);
  return transaction;
}

async function changeOf(root: string, file: string, log: Log): Promise<Change | undefined> {
  const before = await unlessMissing(read(join(root, file)));
  // Agents remove theirs at any time.
  if (before === null) return undefined;
  const step = startupMigrationSteps.find(({ matches }) => matches(file));
  const value: any = parseJSON(before.toString('utf8'));
  if (value === undefined) {
    void log('data-domains', '已跳过损坏的文件', { file, error: 'invalid_json' });
    // The Bridge writes these anew. Whoever reads another file has a way with a damaged one.
    if (step) await setAside(join(root, file));
    return undefined;
  }
  checkKnownVersion(file, value);
  if (!step) return undefined;
  if (!isRecord(value)) throw new Failure('storage_migration_invalid');
  const version = value.version === undefined ? 0 : value.version;
  if (!isVersion(version, 0, step.latest)) throw new Failure('storage_version_unsupported');
  if (version === step.latest) return undefined;
  const result = step.transform(value);
  if (result.version !== step.latest) throw new Failure('storage_migration_invalid');
  return { file, step: step.id, before, after: Buffer.from(JSON.stringify(result)) };
}

async function read(file: string): Promise<Buffer> {
  const info = await lstat(file);
  if (!info.isFile() || info.size > 64 * 1024 * 1024) throw new Failure('storage_migration_invalid');
  return readFile(file);
}

const feishuState = /^feishu-(?:local|reference)-[0-9a-f]{64}\.json$/;
const newestVersions = new Map([
  ['service.json', 2],
  ['agent-rules.json', 1],
  ['device-route.json', 1],
  ['local-connection.json', 1],
  ['saved-connection.json', 1],
  ['policy.json', 1],
  ['state.json', 1],
]);

function checkKnownVersion(file: string, value: any): void {
  const newest = feishuState.test(file) ? 1 : newestVersions.get(basename(file));
  if (newest !== undefined && !isVersion(value?.version, 1, newest)) throw new Failure('storage_version_unsupported');
}

async function apply(root: string, upgrade: string, transaction: any): Promise<number> {
  if (
    transaction?.version !== 1 ||
    typeof transaction.id !== 'string' ||
    !/^[0-9a-f-]{36}$/.test(transaction.id) ||
    !Array.isArray(transaction.files)
  ) {
    throw new Failure('storage_migration_invalid');
  }
  const { id, files } = transaction as Transaction;
  const folder = join(upgrade, id);
  for (const [index, entry] of files.entries()) {
    const step = startupMigrationSteps.find((known) => known.id === entry?.step);
    if (!isSafePath(entry?.file) || !step?.matches(entry.file)) throw new Failure('storage_migration_invalid');
    const target = join(root, entry.file);
    const present = sha256(await readFile(target));
    if (present === entry.after) continue;
    if (present !== entry.before) throw new Failure('storage_changed_during_migration');
    const next = await readFile(join(folder, `${index}.next`));
    if (sha256(next) !== entry.after) throw new Failure('storage_migration_invalid');
    await durableWrite(target, next);
  }
  await durableWrite(join(folder, 'completed.json'), { version: 1, at: new Date().toISOString() });
  return files.length;
}

function isSafePath(file: unknown): file is string {
  if (typeof file !== 'string' || file.includes('\\')) return false;
  return file.split('/').every((part) => part !== '' && part !== '.' && part !== '..');
}

/** The JSON files of the data folder whose version this start answers for, as paths below it. */
async function collectFiles(root: string, folder = ''): Promise<string[]> {
  const found: string[] = [];
  for (const entry of (await unlessMissing(readdir(join(root, folder), { withFileTypes: true }))) ?? []) {
    const { name } = entry;
    if (!folder && name !== 'service.json' && name !== 'spaces' && !feishuState.test(name)) continue;
    // Journals report their bad sources themselves, and what a setup reset put aside is not in use.
    if (/^(?:recovery|bridge\.json\.state\.(?:history|domain-feed))$/.test(name)) continue;
    if (entry.isSymbolicLink()) throw new Failure('migration_symbolic_link');
    const path = folder ? `${folder}/${name}` : name;
    if (entry.isDirectory()) found.push(...(await collectFiles(root, path)));
    else if (/(?:\.json|bridge\.json\.(?:state|notifications))$/.test(name)) found.push(path);
  }
  return found;
}

/** Undefined also for a damaged one: what it told shows in the files that it told of. */
const readJSON = async (file: string) => parseJSON((await readIfPresent(file)) ?? '');

async function durableWrite(file: string, content: Buffer | object): Promise<void> {
  const temporary = `${file}.tmp`;
  const handle = await open(temporary, 'w', 0o600);
  try {
    await handle.writeFile(Buffer.isBuffer(content) ? content : JSON.stringify(content));
    await handle.sync();
  } finally {
    await handle.close();
  }
  await rename(temporary, file);
  await syncFolder(dirname(file));
}

const isVersion = (value: unknown, from: number, to: number) =>
  Number.isInteger(value) && (value as number) >= from && (value as number) <= to;
