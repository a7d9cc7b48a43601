import type { TimelineEntry } from '../../contracts/artifacts/relationship-views.js';
import type { Stored } from '../../data-contracts/index.js';
import { addRecordedDetails } from '../events/delivery-details.js';
import { parsed } from '../queries.js';
import { domainDB, statement, withDomainStorage } from '../storage/index.js';

type Entry = Stored<'timeline_entries'>;

/** What a timeline holds, as numbers to read its entries by. */
export function timelineRows(statePath: string, device: string, conversation: string): number[] {
  const own = 'SELECT rowid AS row FROM timeline_entries WHERE device = ? AND conversation_id = ?';
  return domainDB(statePath, 'relations', (db) =>
    statement<string[], { row: number }>(db, own)
      .all(device, conversation)
      .map(({ row }) => row),
  );
}

/* Without the pluses SQLite would walk through the whole conversation, or device, to find a few entries. */

const fields = ['kind', 'source', 'caused_by', 'occurred_at', 'received_at', 'observed_at', 'observation_id'] as const;
const moreFields = ['source_sequence', 'event_id', 'batch_id', 'status', 'error', 'native_id'] as const;
const paths = [...fields, ...moreFields].map((name) => `'$.${name}'`).join();

/** The same entries with all that is stored of them. */
export function completeEntries<Shown extends { id: string }>(
  statePath: string,
  device: string,
  entries: readonly Shown[],
): (Entry & Shown)[] {
  const chosen = 'SELECT payload FROM timeline_entries WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  const ids = JSON.stringify(entries.map(({ id }) => id));
  const rows = domainDB(statePath, 'relations', (db) => parsed<Entry>(statement(db, chosen).all(device, ids)));
  const stored = new Map(rows.map((entry) => [entry.id, entry]));
  return entries.map((entry) => ({ ...stored.get(entry.id)!, ...entry }));
}

type Row = Record<'id' | 'relationship_id' | 'fields', string>;

/** Entries as the grouping needs them, by their rows or ids. What is gone, or in another conversation, is left out. */
export function timelineEntries(
  statePath: string,
  device: string,
  conversation: string,
  which: { rows: readonly number[] } | { ids: readonly string[] },
): TimelineEntry[] {
  const [key, values] = 'rows' in which ? ['rowid', which.rows] : ['id', which.ids];
  const chosen = `SELECT id, relationship_id, json_extract(payload, ${paths}) AS fields FROM timeline_entries
    WHERE ${key} IN (SELECT value FROM json_each(?)) AND ${key === 'id' ? 'device' : '+device'} = ?
      AND +conversation_id = ?`;
  return withDomainStorage(statePath, () => {
    const rows = domainDB(statePath, 'relations', (db) =>
      statement<string[], Row>(db, chosen).all(...[JSON.stringify(values), device, conversation]),
    );
    const entries = rows.map((row) => entryOf(row, conversation));
    addRecordedDetails(statePath, device, entries);
    return entries;
  });
}

/** Written out: there may be many thousands. */
function entryOf({ id, relationship_id, fields }: Row, conversation_id: string): TimelineEntry {
  const values = JSON.parse(fields) as any[];
  return {
    id,
    conversation_id,
    relationship_id,
    kind: values[0],
    source: values[1],
    caused_by: values[2],
    occurred_at: values[3],
    received_at: values[4],
    observed_at: values[5],
    observation_id: values[6],
    source_sequence: values[7] ?? undefined,
    event_id: values[8] ?? undefined,
    batch_id: values[9] ?? undefined,
    status: values[10] ?? undefined,
    error: values[11] ?? undefined,
    native_id: values[12] ?? undefined,
  };
}
