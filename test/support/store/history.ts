/*
 * Writes one small history in two forms and reads stores back as text that can be compared. The
 * present form goes through the storage functions, the first one through tables created by hand,
 * with record fields taken out or added to suit. Both start from the same record builders and
 * names, so differences between them come from the form alone. Reading back needs a
 * `domain_identity` table, which the statements for the first form don't create.
 */
import type { Database } from 'better-sqlite3';
import SQLite from 'better-sqlite3';
import {
  advance,
  domainDB,
  domainFile,
  openDomainFile,
  put,
  transaction,
} from '../../../app/lib/repositories/storage/index.js';
import {
  agentRecord,
  artifactRecord,
  conversationRecord,
  device,
  eventId,
  eventRecord,
  relationshipRecord,
  timelineEntry,
} from './records.js';

const feedback = (name: string) =>
  timelineEntry({ id: `event:${name}`, kind: 'feedback', node_type: 'feedback', event_id: eventId(name) });

/** A small history of today's form: events with their place in one conversation. */
export function fillStore(statePath: string, names: readonly string[]): void {
  // The records and the advance for the device share one transaction, so neither is stored without
  // the other.
  const write = (db: Database, records: () => void) =>
    transaction(db, () => {
      records();
      advance(db, device);
    });
  domainDB(statePath, 'agents', (db) =>
    write(db, () => {
      put(db, 'agents', device, agentRecord());
      put(db, 'conversations', device, conversationRecord());
    }),
  );
  domainDB(statePath, 'events', (db) =>
    write(db, () => names.forEach((name) => put(db, 'events', device, eventRecord(name)))),
  );
  domainDB(statePath, 'relations', (db) =>
    write(db, () => {
      put(db, 'artifacts', device, artifactRecord());
      put(db, 'relationships', device, relationshipRecord());
      put(db, 'timeline_entries', device, timelineEntry());
      names.forEach((name) => put(db, 'timeline_entries', device, feedback(name)));
    }),
  );
}

/** The same history as the first released version kept it. */
export function writeFirstVersion(statePath: string, names: readonly string[]): void {
  // Taking a field out under an underscore name is how it gets left out of the rest; those names
  // aren't used further.
  const { identity_kind: _kind, ...agent } = agentRecord();
  const { host: _host, ...conversation } = conversationRecord();
  const events = names.map((name) => {
    const { capture_origin: _origin, ...event } = eventRecord(name);
    const targets = event.targets.map(({ target_kind: _target, ...target }) => ({ ...target, updated_at: 1 }));
    // Some times have fractions, 2.5 and 3000.75, so whatever reads these files has to cope with
    // numbers that aren't whole.
    return { ...event, created_at: 1, received_at: 2.5, updated_at: 1, observed_at: 3000.75, targets };
  });
  const observations = events.map((event) => {
    const id = `observation:v1:${event.source_event_id}`;
    // The observation holds the event itself besides its id, so each event is stored twice: in its
    // own table and within this payload.
    return { id, event_id: event.id, recorded_at: 3000.75, event };
  });
  const entries = [timelineEntry(), ...names.map(feedback)].map(
    ({ observation_id: _observation, projection_version: _version, ...entry }) => entry,
  );
  writeFile(statePath, 'agents', { agents: [agent], conversations: [conversation] });
  writeFile(statePath, 'events', { events, event_observations: observations });
  writeFile(statePath, 'relations', {
    artifacts: [artifactRecord()],
    relationships: [relationshipRecord()],
    timeline_entries: entries,
  });
}

function writeFile(statePath: string, domain: string, records: Record<string, { id: string }[]>): void {
  const db = openDomainFile(domainFile(statePath, domain));
  const key = 'device TEXT NOT NULL, id TEXT NOT NULL';
  // Each domain file gets its own `metadata` row at revision 4, written by the same loop as the
  // records.
  const tables = { ...records, metadata: [{ id: 'state', revision: 4 }] };
  for (const [table, rows] of Object.entries(tables)) {
    db.exec(`CREATE TABLE ${table} (${key}, payload TEXT NOT NULL, PRIMARY KEY (device, id))`);
    // The primary key is device and id, and the device is the same throughout, so a repeated name
    // in `names` would make the insert fail.
    for (const row of rows)
      db.prepare(`INSERT INTO ${table} VALUES (?, ?, ?)`).run(device, row.id, JSON.stringify(row));
  }
  db.exec(`CREATE TABLE source_progress (${key}, fingerprint TEXT NOT NULL, status TEXT NOT NULL, PRIMARY KEY (device, id));
    INSERT INTO source_progress VALUES ('${device}', 'history/x', '1:2', 'ok');
    PRAGMA user_version = 1`);
  db.close();
}

/**
 * Matches the digits before a decimal point only: a time of 3000 disappears with its key, while
 * 3000.75 would leave .75 behind.
 */
const clocks = /"(?:observed_at|completed_at_ms|started_at_ms)":\d+/g;

/** Everything that three domain files hold, without the names and times of one run. */
export function contentOf(statePath: string): Record<string, unknown> {
  const content: Record<string, unknown> = {};
  for (const domain of ['agents', 'events', 'relations']) {
    const db = new SQLite(domainFile(statePath, domain), { readonly: true });
    content[`${domain} version`] = db.pragma('user_version', { simple: true });
    const namespace = db.prepare<[], string>('SELECT namespace_id FROM domain_identity').pluck().get()!;
    const tables = db.prepare<[], string>(`SELECT name FROM sqlite_schema WHERE type = 'table'`).pluck().all();
    for (const table of tables) {
      // The ledger's columns are listed by name, so anything else it records stays out of the
      // comparison; other tables are taken whole.
      const columns = table === 'migration_ledger' ? 'migration_id, from_version, to_version, checksum' : '*';
      const rows = db.prepare(`SELECT ${columns} FROM ${table} ORDER BY 1`).raw().all();
      // Payloads are JSON within JSON, so their quotes arrive escaped and must be restored before
      // `clocks` can match the keys. What comes out is text for comparing and can no longer be
      // parsed.
      content[`${domain} ${table}`] = JSON.stringify(rows)
        .replaceAll('\\"', '"')
        .replaceAll(namespace, '')
        .replace(clocks, '');
    }
    db.close();
  }
  return content;
}
