/*
 * Reads and writes JSON records, by device, in the SQLite file of one domain. `domainDB` lends a
 * connection for the length of a callback and notes in `origins` which namespace and domain it
 * belongs to. `put` depends on that note to choose the permitted tables and to complete the
 * record. A writer opens its own transaction, puts its records and then calls `advance` once, so
 * that the revision is committed with them.
 */
import type { Database } from 'better-sqlite3';
import { Failure } from '../../contracts/failure.js';
import {
  envelopeRecord,
  validateRecord,
  type Drafts,
  type Envelope,
  type Metadata,
  type Stored,
  type Table,
} from '../../data-contracts/index.js';
import { canonicalText } from '../../domain/facts.js';
import { domainTables, type Domain } from '../../storage-migrations/sqlite/index.js';
import { leaveStore, openStore, withDomainStorage } from './gate.js';
import { finished, statement } from './sqlite.js';

/**
 * The keys are weak, so an entry does not keep a connection alive that is otherwise forgotten.
 */
const origins = new WeakMap<Database, { namespace_id: string; domain: Domain }>();

/** A connection to one domain file, for the length of the call. Several reads share one. */
export function domainDB<Result>(statePath: string, domain: Domain, run: (db: Database) => Result): Result {
  // Asks for own keys only: a name such as 'toString' is not taken for a domain.
  if (!Object.hasOwn(domainTables, domain)) throw new Failure('invalid_data_domain');
  return withDomainStorage(statePath, ({ namespace_id, statePath: path }) => {
    const db = openStore(path, domain);
    origins.set(db, { namespace_id, domain });
    try {
      return finished(run(db));
    } finally {
      // The connection is given back even when `run` throws, so a callback must not keep it for
      // later.
      leaveStore(path, domain, db);
    }
  });
}

/** Observations stored as compact changes are read in full. */
const readable = (table: Table) => (table === 'event_observations' ? 'event_history' : table);

export function rows<Name extends Table>(db: Database, table: Name, device: string): Stored<Name>[] {
  const all = statement<[string], { payload: string }>(
    db,
    `SELECT payload FROM ${readable(known(table))} WHERE device = ? ORDER BY id`,
  );
  return all.all(device).map(({ payload }) => JSON.parse(payload) as Stored<Name>);
}

export function get<Name extends Table>(db: Database, table: Name, device: string, id: string): Stored<Name> | null {
  // A missing record gives null, not an error.
  const payload = storedText(db, table, device, id);
  return payload === undefined ? null : (JSON.parse(payload) as Stored<Name>);
}

function storedText(db: Database, table: Table, device: string, id: string): string | undefined {
  const one = `SELECT payload FROM ${readable(known(table))} WHERE device = ? AND id = ?`;
  return statement<[string, string], { payload: string }>(db, one).get(device, id)?.payload;
}

/** Writes a record inside the caller's transaction. False: the same one is stored already. */
export function put<Name extends Table>(
  db: Database,
  table: Name,
  device: string,
  value: Drafts[Name] & Partial<Envelope>,
): boolean {
  const origin = origins.get(db);
  // Each domain file has a metadata table besides its own. A connection that did not come through
  // `domainDB` has no origin and is refused.
  const tables: readonly string[] = origin ? [...domainTables[origin.domain], 'metadata'] : [];
  if (!origin || !tables.includes(table) || typeof device !== 'string' || !device) {
    throw new Failure('domain_invalid_table');
  }
  const text = typeof value.id === 'string' ? storedText(db, table, device, value.id) : undefined;
  const previous = text === undefined ? null : (JSON.parse(text) as Partial<Envelope>);
  const scope = { namespace_id: origin.namespace_id, device };
  const row = envelopeRecord(table, value, scope, previous?.record_revision) as Partial<Envelope>;
  // Checks the completed row and not the draft, and does so before anything is written.
  validateRecord(table, row, scope);

  if (previous) {
    // The record revision is bookkeeping, so the old one is put in before comparing. In metadata
    // the whole row counts.
    const unchanged = table === 'metadata' ? row : { ...row, record_revision: previous.record_revision };
    if (canonicalText(unchanged) === canonicalText(previous)) return false;
    // Observations are written once: the same content has returned false above, and other content
    // under that id is a conflict.
    if (table === 'event_observations') throw new Failure('domain_source_commit_conflict');
  }
  // A new record gets 1; a changed one that was stored with 4 gets 5.
  if (table !== 'metadata') row.record_revision = (previous?.record_revision ?? 0) + 1;
  const upsert = `INSERT INTO ${table} (device, id, payload) VALUES (?, ?, ?)
    ON CONFLICT (device, id) DO UPDATE SET payload = excluded.payload`;
  statement(db, upsert).run(device, value.id, canonicalText(row));
  return true;
}

export function readDomain<Name extends Table>(
  statePath: string,
  domain: Domain,
  table: Name,
  device: string,
): Stored<Name>[] {
  return domainDB(statePath, domain, (db) => rows(db, table, device));
}

/** The state of a device in this domain file. */
export function meta(db: Database, device: string): Metadata {
  // A device without a state reads as revision 0. Nothing is stored by that; the first `advance`
  // writes revision 1.
  return get(db, 'metadata', device, 'state') ?? { id: 'state', schema_version: 2, revision: 0 };
}

type OwnFields = 'id' | 'schema_version' | 'revision' | 'observed_at';

/** Raises the revision: to be called once in each transaction that changed records. */
export function advance(db: Database, device: string, fields: Partial<Omit<Metadata, OwnFields>> = {}): void {
  // The number is read and then written, so without the caller's transaction two writers could
  // raise the same one.
  const state = meta(db, device);
  // The order matters: `fields` replaces stored values, and the three below replace whatever came
  // before them.
  put(db, 'metadata', device, {
    ...state,
    ...fields,
    id: 'state',
    revision: state.revision + 1,
    observed_at: Date.now(),
  });
}

const tableNames = new Set<string>([...Object.values(domainTables).flat(), 'metadata']);

/** Table names go into the text of a query. */
function known<Name extends Table>(table: Name): Name {
  // Names can't be bound as parameters, and types are gone at run time, so only listed names get
  // through.
  if (!tableNames.has(table)) throw new Failure('domain_invalid_table');
  return table;
}
