/*
 * Copies a device's records to a new id, then deletes the old ones, across the agents, relations
 * and events files. Events are copied before the relations that refer to them, and deleted after
 * them. Copies that exist already are left alone, so a repeated run goes over the same ground
 * without harm. The old state row in the events file goes last: `formerDevices` finds an
 * unfinished move by it.
 */
import type { Database } from 'better-sqlite3';
import type { Metadata } from '../../data-contracts/index.js';
import { conversation } from '../../domain/artifacts/relationship-projection.js';
import { canonicalText } from '../../domain/facts.js';
import type { Pace } from '../../domain/pace.js';
import { agentId } from '../agents-sqlite.js';
import {
  deletion,
  domainDB,
  inSlices,
  keepStoresOpen,
  meta,
  portionEnd,
  put,
  receiptDeletion,
  rows,
  statement,
  transaction,
  withDomainStorage,
  type Domain,
  type Portion,
} from './index.js';

/*
 * This computer gets another device id when its old identity is lost. What it had stored then moves to the new id.
 * At every moment each reference leads somewhere, so it may be interrupted, and begins again.
 */

/** The ids under which this computer has stored events before. */
export function formerDevices(statePath: string, device: string): string[] {
  const others = `SELECT device FROM metadata WHERE device <> ? AND id = 'state'`;
  return domainDB(statePath, 'events', (db) =>
    statement<[string], { device: string }>(db, others)
      .all(device)
      .map((row) => row.device),
  );
}

export async function moveRecords(statePath: string, from: string, to: string, pace: Pace): Promise<void> {
  const move = (domain: Domain, portion: Portion) => inSlices(statePath, domain, portion, pace);
  const close = keepStoresOpen(statePath);
  try {
    // Comes first because the relations need the new conversation names.
    const conversations = domainDB(statePath, 'agents', (db) => copyAgents(db, from, to));
    // Hidden ids go ahead of the events, so a cleared event is already hidden under the new id
    // when the copying begins.
    hideEvents(statePath, from, to);
    await move('events', eventCopy(from, to));
    for (const table of ['artifacts', 'relationships', 'timeline_entries']) {
      await move('relations', relationCopy(table, from, to, conversations));
    }

    // From here on all copies exist. Entries go before the events they name.
    await move('relations', deletion('timeline_entries', from, 200));
    await move('relations', deletion('relationships', from, 200));
    await move('relations', deletion('artifacts', from, 200));
    await move('events', receiptDeletion(from));
    await move('events', deletion('events', from, 20));
    // The events file must be the last. A stop before it leaves the old id listed, and the move
    // begins again; with the old relations gone, it no longer matters that the agents file has no
    // names to give.
    for (const domain of ['relations', 'agents', 'events'] as const) {
      domainDB(statePath, domain, (db) => transaction(db, () => leave(db, domain, from, to)));
    }
  } finally {
    await close();
  }
}

/** Agents and conversations are named after the device. Gives the new name of each conversation. */
function copyAgents(db: Database, from: string, to: string): Map<string, string> {
  const names = new Map<string, string>();
  const insert = <Kind extends { id: string }>(table: string, record: Kind) => {
    const values = [to, record.id, canonicalText({ ...record, origin_device_id: to })];
    // A row that is there already stays as it is, even if it has changed since an earlier try.
    statement(db, `INSERT INTO ${table} (device, id, payload) VALUES (?, ?, ?) ON CONFLICT DO NOTHING`).run(values);
  };
  const newAgent = new Map<string, string>();
  transaction(db, () => {
    for (const agent of rows(db, 'agents', from)) {
      // The id follows from the new device and unchanged fields, so a repeated run gets the same
      // one.
      const id = agentId(to, agent.runtime, agent.instanceId, agent.agent_ref);
      newAgent.set(agent.id, id);
      insert('agents', { ...agent, id });
    }
    for (const record of rows(db, 'conversations', from)) {
      const { runtime, instance: instanceId, profile, reference, agent } = record;
      const host = record.host ?? '';
      const work_context = { runtime, host, instanceId, profile, conversationRef: reference };
      const { id } = conversation({ device_id: to, session_id: reference, agent_id: agent, work_context });
      // Noted even when the insert below finds the row in place: a repeated run needs the complete
      // map for relations not yet copied.
      names.set(record.id, id);
      // An agent that has no row here keeps its old id in the conversation.
      insert('conversations', { ...record, id, agent_id: newAgent.get(record.agent_id) ?? record.agent_id });
    }
  });
  return names;
}

function hideEvents(statePath: string, from: string, to: string): void {
  // A single statement copies them all or none. The old rows stay.
  const hide = `INSERT INTO hidden_events SELECT ?, event_id FROM hidden_events WHERE device = ? ON CONFLICT DO NOTHING`;
  withDomainStorage(statePath, ({ control }) => statement(control, hide).run(to, from));
}

const moved = `json_set(payload, '$.origin_device_id', :to)`;

function eventCopy(from: string, to: string): Portion {
  // The plus keeps SQLite from using an index on device, so a portion reads only its range of row
  // ids.
  const portion = 'rowid > :after AND rowid <= :last AND +device = :from';
  const ofThese = `device = :from AND event_id IN (SELECT id FROM events WHERE ${portion})`;
  // Events come first and the rows that name them follow; contents come before the changes that
  // carry a content id.
  const copies = [
    `events (device, id, payload) SELECT :to, id, ${moved} FROM events WHERE ${portion}`,
    `event_observations (device, id, payload) SELECT :to, id, ${moved} FROM event_observations WHERE ${ofThese}`,
    `event_contents SELECT :to, event_id, id, body FROM event_contents WHERE ${ofThese}`,
    `event_changes SELECT :to, id, event_id, content_id, ${moved}, changed_targets, attempts
      FROM event_changes WHERE ${ofThese}`,
    `event_target_heads SELECT :to, event_id, target_id, observed_at, attempts FROM event_target_heads WHERE ${ofThese}`,
    `event_commit_receipts SELECT :to, source_key, event_id, digest
      FROM event_commit_receipts INDEXED BY receipt_event WHERE ${ofThese}`,
  ];
  return (db, after) => {
    // The copies land in the same table, behind the existing rows, so later portions come upon
    // them. The condition on the old device passes them over.
    const last = portionEnd(db, 'events', after, 20);
    const values = { after, last, from, to };
    if (last !== null)
      for (const copy of copies) statement(db, `INSERT INTO ${copy} ON CONFLICT DO NOTHING`).run(values);
    // The next portion starts after this row id; null means that the table is done.
    return last;
  };
}

function relationCopy(table: string, from: string, to: string, conversations: ReadonlyMap<string, string>): Portion {
  // Relationships and timeline entries name a conversation, which has to change with the device.
  // Artifacts get only the new device.
  const named = `json_set(payload, '$.origin_device_id', :to, '$.conversation_id', moved_conversation(conversation_id))`;
  const copy = `INSERT INTO ${table} (device, id, payload)
    SELECT :to, id, ${table === 'artifacts' ? moved : named} FROM ${table}
    WHERE rowid > :after AND rowid <= :last AND +device = :from ON CONFLICT DO NOTHING`;
  return (db, after) => {
    // An SQL function belongs to one connection, so it is registered on the one this portion was
    // given. An id that is not in the map stays as it is.
    db.function('moved_conversation', { deterministic: true }, (id) => conversations.get(id as string) ?? id);
    const last = portionEnd(db, table, after, 50);
    if (last !== null) statement(db, copy).run({ after, last, from, to });
    return last;
  };
}

/** The last thing that tells of the old id, in each file. */
function leave(db: Database, domain: Domain, from: string, to: string): void {
  const [old, present] = [meta(db, from), meta(db, to)];
  // Takes the higher number, so that neither falls for anyone who knows it: 41 and 7 give 41, and
  // the revision then becomes 42. A missing number counts as 0.
  const later = (name: 'revision' | 'observation_sequence') => Math.max(old[name] ?? 0, present[name] ?? 0);
  // Where both have a field, the present device's value wins, apart from those set explicitly here
  // and below.
  const state: Metadata = { ...old, ...present, revision: later('revision') + 1, observed_at: Date.now() };
  if (domain === 'events') {
    state.observation_sequence = later('observation_sequence');
    // The old device's value takes precedence here, as the history it belongs to has moved along.
    state.enabled_at = old.enabled_at ?? present.enabled_at;
    // Its journals are never looked at again.
    statement(db, 'DELETE FROM source_progress WHERE device = ?').run(from);
  }
  // Conversations go before the agents that they name.
  if (domain === 'agents')
    for (const table of ['conversations', 'agents']) statement(db, `DELETE FROM ${table} WHERE device = ?`).run(from);
  // The merged state is written and the old one deleted in the caller's transaction, so a stop
  // leaves both or only the new one.
  put(db, 'metadata', to, state);
  statement(db, 'DELETE FROM metadata WHERE device = ?').run(from);
}
