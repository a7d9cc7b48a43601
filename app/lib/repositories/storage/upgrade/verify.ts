import type { Database } from 'better-sqlite3';
import { Failure } from '../../../contracts/failure.js';
import { validateRecord } from '../../../data-contracts/index.js';
import { domains, domainTables, type Domain } from '../../../storage-migrations/sqlite/index.js';
import { versionOf } from '../coordination.js';
import type { Progress } from '../gate-context.js';

/** From this version on the events file holds compact changes, read through the view. */
const observationsOf = (events: Database) => (versionOf(events) >= 3 ? 'event_history' : 'event_observations');

export type DomainFiles = Record<Domain, Database>;

/** Checks all three files for themselves. */
export function verifyFiles(
  files: DomainFiles,
  namespace_id: string,
  onProgress: (progress: Progress) => void = () => {},
): void {
  for (const domain of domains) {
    verifyDB(files[domain], domain, namespace_id, (share) => onProgress({ phase: 'verifying', domain, share }));
  }
}

/** How much of a file's check the engine's own part takes, more or less. */
const engineShare = 0.3;

/** Checks the whole file: its pages, its foreign keys and every record. */
export function verifyDB(
  db: Database,
  domain: Domain,
  namespace_id: string,
  tell: (share: number) => void = () => {},
): void {
  const sound = db.pragma('integrity_check', { simple: true }) === 'ok';
  if (!sound || db.prepare('PRAGMA foreign_key_check').get()) throw new Failure('domain_storage_integrity_failed');
  tell(engineShare);
  const tables = [...domainTables[domain], 'metadata'].map((table) => {
    const source = table === 'event_observations' ? observationsOf(db) : table;
    const counted = source === 'event_history' ? 'event_changes' : source;
    return { table, source, count: db.prepare<[], number>(`SELECT count(*) FROM ${counted}`).pluck().get()! };
  });
  const total = tables.reduce((sum, { count }) => sum + count, 0);
  let done = 0;
  for (const { table, source } of tables) {
    const records = db.prepare<[], [string, string]>(`SELECT device, payload FROM ${source}`).raw();
    for (const [device, payload] of records.iterate()) {
      validateRecord(table, JSON.parse(payload), { namespace_id, device });
      if (++done % 1000 === 0) tell(engineShare + (1 - engineShare) * Math.min(1, done / total));
    }
  }
  tell(1);
}

/** Checks every reference between the three files, which no foreign key can guard. */
export function verifyReferences(files: DomainFiles): void {
  attachOthers(files);
  try {
    findLostReference(files);
  } finally {
    files.relations.exec('DETACH agents_file; DETACH events_file');
  }
}

/** Lets the relations be compared with the other files. A transaction has to begin after it. */
export function attachOthers({ agents, events, relations }: DomainFiles): void {
  relations.prepare('ATTACH ? AS agents_file').run(agents.name);
  relations.prepare('ATTACH ? AS events_file').run(events.name);
}

export function findLostReference({ events, relations }: DomainFiles): void {
  const missing = relations.prepare(danglingReference(observationsOf(events))).get();
  if (missing) throw new Failure('domain_reference_missing');
}

const lostConversation = `NOT EXISTS (
  SELECT 1 FROM agents_file.conversations AS found WHERE found.device = row.device AND found.id = row.conversation_id
)`;

const danglingReference = (observations: string) => `
SELECT 1 FROM relationships AS row WHERE ${lostConversation}
UNION ALL
SELECT 1 FROM (
  SELECT device, conversation_id, event_id, json_extract(payload, '$.observation_id') AS observation_id
  FROM timeline_entries
) AS row
WHERE ${lostConversation}
  OR row.event_id IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM events_file.events AS found WHERE found.device = row.device AND found.id = row.event_id
  )
  OR row.observation_id IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM events_file.${observations} AS found
    WHERE found.device = row.device AND found.id = row.observation_id AND found.event_id = row.event_id
  )
LIMIT 1`;
