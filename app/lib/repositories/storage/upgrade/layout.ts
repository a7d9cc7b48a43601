/*
 * Compares an open database with what its version calls for and throws a `Failure` at the first
 * difference. Version 1 is judged by its tables and columns alone. For other versions the expected
 * schema is built in an empty in-memory database and compared as SQL text, followed by the ledger
 * rows and the namespace. Built schemas are kept for the life of the process.
 */
import SQLite, { type Database } from 'better-sqlite3';
import { Failure } from '../../../contracts/failure.js';
import { createDomainSchema, domainTables, stepsUpTo, type Domain } from '../../../storage-migrations/sqlite/index.js';

/** Whether a file's tables, ledger and namespace are exactly what its version says. */
export function verifyLayout(db: Database, domain: Domain, version: number, namespace_id: string): void {
  if (version === 1) return verifyFirstLayout(db, domain);
  // Compares the stored SQL, so a table with the same columns but a differently written statement
  // fails as well.
  if (schemaOf(db) !== expectedSchema(domain, version)) throw new Failure('domain_storage_layout_mismatch');

  // The order has to be that of `stepsUpTo`, as both lists are compared as JSON: a missing, extra
  // or changed step makes them differ.
  const taken = db.prepare('SELECT migration_id, checksum, to_version FROM migration_ledger ORDER BY to_version');
  const expected = stepsUpTo(domain, version).map((step) => [step.migration_id, step.checksum, step.to_version]);
  if (JSON.stringify(taken.raw().all()) !== JSON.stringify(expected)) {
    throw new Failure('domain_storage_checksum_mismatch');
  }
  const identity = db.prepare('SELECT namespace_id FROM domain_identity').pluck().all();
  if (identity.length !== 1 || identity[0] !== namespace_id) throw new Failure('domain_scope_mismatch');
}

/**
 * Indexes that SQLite makes by itself have no SQL. Sorting makes the order of creation irrelevant.
 */
const createdObjects = `SELECT type, name, sql FROM sqlite_schema
  WHERE sql IS NOT NULL AND name NOT GLOB 'sqlite_*' ORDER BY type, name`;

function schemaOf(db: Database): string {
  return JSON.stringify(db.prepare(createdObjects).raw().all());
}

const expectedSchemas = new Map<string, string>();

function expectedSchema(domain: Domain, version: number): string {
  const key = `${domain} ${version}`;
  let schema = expectedSchemas.get(key);
  if (schema === undefined) {
    const fresh = new SQLite(':memory:');
    createDomainSchema(fresh, domain);
    // Steps without `apply` leave the schema as it is.
    for (const step of stepsUpTo(domain, version)) step.apply?.(fresh);
    schema = schemaOf(fresh);
    fresh.close();
    expectedSchemas.set(key, schema);
  }
  return schema;
}

export function tableNames(db: Database): string[] {
  const names = `SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT GLOB 'sqlite_*' ORDER BY name`;
  return db.prepare<[], string>(names).pluck().all();
}

/**
 * Name, type, not null, and place in the primary key: `id` with 1, 2 is required and the key's
 * second column.
 */
const key = [
  ['device', 'TEXT', 1, 1],
  ['id', 'TEXT', 1, 2],
];
const firstRecordColumns = [...key, ['payload', 'TEXT', 1, 0]];
const firstProgressColumns = [...key, ['fingerprint', 'TEXT', 1, 0], ['status', 'TEXT', 1, 0]];

function verifyFirstLayout(db: Database, domain: Domain): void {
  const expected = new Map<string, unknown>([
    ...[...domainTables[domain], 'metadata'].map((table) => [table, firstRecordColumns] as const),
    ['source_progress', firstProgressColumns],
  ]);
  // `table_xinfo` also lists generated and hidden columns, so an added one is noticed.
  const columns = db.prepare('SELECT name, type, "notnull", pk FROM pragma_table_xinfo(?) ORDER BY cid').raw();
  const same = (table: string) => JSON.stringify(columns.all(table)) === JSON.stringify(expected.get(table));
  const names = tableNames(db);
  // A missing table changes the count. An unknown one has no expected columns, so `same` is false
  // even when the count fits.
  if (names.length !== expected.size || !names.every(same)) throw new Failure('domain_storage_layout_mismatch');
}
