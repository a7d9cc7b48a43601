import type { Database } from 'better-sqlite3';
import type { TimelineEntry } from '../../contracts/artifacts/relationship-views.js';
import type { Stored } from '../../data-contracts/index.js';
import { inTurns, type Pace } from '../../domain/pace.js';
import { addRecordedDetails } from '../events/delivery-details.js';
import { parsed } from '../queries.js';
import { domainDB, readSnapshot, statement } from '../storage/index.js';

type Entry = Stored<'timeline_entries'>;

/* Without the pluses SQLite would walk through the whole conversation, or device, to find a few entries. */

const fields = ['kind', 'source', 'caused_by', 'occurred_at', 'received_at', 'observed_at', 'observation_id'] as const;
const moreFields = ['source_sequence', 'event_id', 'batch_id', 'status', 'error', 'native_id'] as const;
const paths = [...fields, ...moreFields].map((name) => `'$.${name}'`).join();
const compact = `SELECT id, relationship_id, json_extract(payload, ${paths}) AS fields FROM timeline_entries`;
const byIds = `${compact} WHERE id IN (SELECT value FROM json_each(?)) AND device = ? AND +conversation_id = ?`;
const byRows = `${compact} WHERE rowid IN (SELECT value FROM json_each(?)) AND +device = ? AND +conversation_id = ?`;

/** How many entries are read at once: some 10 ms of work. */
const portion = 500;

/**
 * Reads a conversation's timeline as the grouping needs it, as it is right now however long that takes:
 * all of it, or the entries with these ids. What is gone, or in another conversation, is left out.
 */
export function readTimeline(
  statePath: string,
  device: string,
  conversation: string,
  pace: Pace,
  ids?: readonly string[],
): Promise<TimelineEntry[]> {
  return readSnapshot(statePath, 'relations', (relations) =>
    readSnapshot(statePath, 'events', async (events) => {
      const keys = ids ?? (await rowsOf(relations, device, conversation, pace));
      const chosen = statement<string[], Row>(relations, ids ? byIds : byRows);
      const entries: TimelineEntry[] = [];
      for (let start = 0; start < keys.length; start += portion) {
        if (pace.due) await pace.rest();
        const rows = chosen.all(JSON.stringify(keys.slice(start, start + portion)), device, conversation);
        const some = rows.map((row) => entryOf(row, conversation));
        addRecordedDetails(events, device, some);
        for (const entry of some) entries.push(entry);
      }
      return entries;
    }),
  );
}

/** The rows of a conversation's entries: the index alone knows them. */
export async function rowsOf(db: Database, device: string, conversation: string, pace: Pace): Promise<number[]> {
  const own = 'SELECT rowid AS row FROM timeline_entries WHERE device = ? AND conversation_id = ?';
  const rows: number[] = [];
  const found = statement<string[], { row: number }>(db, own).iterate(device, conversation);
  await inTurns(found, pace, ({ row }) => rows.push(row));
  return rows;
}

/** The same entries with all that is stored of them. Null when one of them is gone. */
export function completeEntries<Shown extends { id: string }>(
  statePath: string,
  device: string,
  entries: readonly Shown[],
): (Entry & Shown)[] | null {
  const chosen = 'SELECT payload FROM timeline_entries WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  const ids = JSON.stringify(entries.map(({ id }) => id));
  const rows = domainDB(statePath, 'relations', (db) => parsed<Entry>(statement(db, chosen).all(device, ids)));
  const stored = new Map(rows.map((entry) => [entry.id, entry]));
  if (entries.some(({ id }) => !stored.has(id))) return null;
  return entries.map((entry) => ({ ...stored.get(entry.id)!, ...entry }));
}

type Row = Record<'id' | 'relationship_id' | 'fields', string>;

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
