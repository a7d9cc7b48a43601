/*
 * Stores and reads what was seen of an event over time. saveChanges splits an event into content,
 * filed under its digest, and details, which go into a change row that points to that content.
 * historyRows puts the two together again, while processHistoryRows leaves the content out and
 * returns the delivery steps. Both also take in the rows of event_observations, which hold whole
 * events, and sort with inHistoryOrder. commitRecorded recognises a commit by the receipt that
 * addReceipt wrote, or else by such an older observation.
 */
import type { Database } from 'better-sqlite3';
import { Failure } from '../../contracts/failure.js';
import {
  canonical,
  digest,
  envelopeRecord,
  eventDigest,
  validateRecord,
  type CaptureOrigin,
  type EventBody,
  type Scope,
  type Stored,
  type Time,
} from '../../data-contracts/index.js';
import { changesOf, type Attempts, type TargetHead } from '../../domain/events/event-changes.js';
import { compareIds } from '../../domain/events/id-order.js';
import { hash } from '../../domain/facts.js';
import { statement } from '../storage/index.js';

/*
 * The history of an event: its content is stored once, a change holds only the deliveries that moved.
 * Everything works on a connection to the events file; what writes belongs into the caller's transaction.
 */

/** An observation in full. Those from before the change history tell neither what changed nor the attempts. */
export type HistoryRow = Stored<'event_observations'> & { changed_targets?: string[]; attempts?: Attempts };

/** An observation without the event's content. */
export interface ProcessRow {
  id: string;
  source_commit_id: string;
  recorded_at: Time;
  sequence: number | null;
  occurrence_kind: CaptureOrigin;
  /**
   * The optional members are filled only with `includeOrigin`. The targets of a change are those
   * that moved, or all of them when the content was new.
   */
  event: Pick<EventBody, 'targets'> & Partial<Pick<EventBody, 'source_event_id' | 'provider'>>;
  /**
   * Null marks a row from event_observations. An empty list means that only the content or its
   * version was new.
   */
  changed_targets: string[] | null;
  attempts: Attempts | null;
}

/**
 * The map is empty for an event without heads. saveChanges reads it before it moves any head, so
 * changesOf compares with the state before this observation.
 */
export function targetHeads(db: Database, device: string, event: string): ReadonlyMap<string, TargetHead> {
  const heads = 'SELECT target_id, observed_at, attempts FROM event_target_heads WHERE device = ? AND event_id = ?';
  const rows = statement<string[], TargetHead & { target_id: string }>(db, heads).all(device, event);
  return new Map(rows.map((head) => [head.target_id, head]));
}

/**
 * These members are repeated in each change row; all others are hashed as content. Moving a name
 * across changes the digest of events that carry it, so the same text would be stored again under
 * another id.
 */
const detailNames = [
  'targets',
  'created_at',
  'received_at',
  'updated_at',
  'observed_at',
  'capture_origin',
  'aliases',
  'source',
  'handling',
  'batch_id',
  'notification_error',
] as const satisfies (keyof EventBody)[];

type Details = Pick<EventBody, (typeof detailNames)[number]>;
type Content = Omit<EventBody, (typeof detailNames)[number]>;

/**
 * Both halves are new objects, so saveChanges can replace details.targets without touching the
 * caller's event. A member that isn't listed falls to the content.
 */
function splitEvent(event: EventBody): { content: Content; details: Details } {
  const names: readonly string[] = detailNames;
  const members = Object.entries(event);
  return {
    content: Object.fromEntries(members.filter(([name]) => !names.includes(name))) as unknown as Content,
    details: Object.fromEntries(members.filter(([name]) => names.includes(name))) as unknown as Details,
  };
}

/** Where an observation came from. */
export interface Observed {
  sequence: number;
  /** The commit, or a name of its own. */
  source: string;
  attempts: Attempts;
}

/** Records what an observation changed. False: nothing did. `old` is the current record before it. */
export function saveChanges(
  db: Database,
  scope: Scope,
  event: EventBody,
  old: EventBody | undefined,
  { sequence, source, attempts }: Observed,
): boolean {
  const { device } = scope;
  const { content, details } = splitEvent(event);
  const contentId = digest(content);
  let history: ProcessRow[] | undefined;
  const changes = changesOf(event, attempts, {
    event: old,
    heads: targetHeads(db, device, event.id),
    // Read at most once, and only if changesOf asks, since it parses every observation of the
    // event.
    history: () => (history ??= processHistoryRows(db, device, event.id)),
  });
  // Heads move before the return below, so a look that adds no observation can still bring a
  // target's head forward.
  for (const [target, head] of changes.heads) moveHead(db, device, event.id, target, head);

  // created_at and received_at are details and stay out of the digest. When only received_at goes
  // from null to 7, contentId is the same and isNewVersion alone makes this true.
  const newContent = !old || digest(splitEvent(old).content) !== contentId || isNewVersion(old, event);
  if (changes.targets.length === 0 && !newContent) return false;

  const addContent = 'INSERT INTO event_contents VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING';
  statement(db, addContent).run(device, event.id, contentId, textOf(content));
  // With known content only the moved targets are kept: if task-1 moved and task-2 didn't, one
  // target is stored. With new content all stay, even if none of them moved.
  if (!newContent) details.targets = event.targets.filter(({ id }) => changes.targets.includes(id));
  const observed = { ...content, ...details };
  // The id follows from the source alone. The digest covers the event with its reduced targets,
  // which is how historyRows rebuilds it.
  const observation = envelopeRecord(
    'event_observations',
    {
      id: `observation:v2:${hash(source)}`,
      event_id: event.id,
      recorded_at: event.observed_at,
      sequence,
      source_commit_id: source,
      occurrence_kind: event.capture_origin,
      content_digest: eventDigest(observed),
      event: observed,
    },
    scope,
  );
  validateRecord('event_observations', observation, scope);
  // The check above needs the whole event, but the row gets only the details; content_id leads
  // historyRows to the rest.
  const payload = textOf({ ...observation, event: details });
  const addChange = 'INSERT INTO event_changes VALUES (?, ?, ?, ?, ?, ?, ?)';
  // The order counts, as the insert names no columns: first the changed targets, then the
  // attempts.
  const changed = [changes.targets, Object.fromEntries(changes.attempts)].map((part) => JSON.stringify(part));
  statement(db, addChange).run(device, observation.id, event.id, contentId, payload, ...changed);
  return true;
}

const textOf = (value: unknown) => JSON.stringify(canonical(value));

/** The source content was written anew, even if it reads the same. */
const isNewVersion = (old: EventBody, event: EventBody) =>
  old.source.id === event.source.id && (old.created_at !== event.created_at || old.received_at !== event.received_at);

/**
 * Overwrites a stored head without comparing times, so it relies on changesOf having chosen which
 * heads may move.
 */
function moveHead(db: Database, device: string, event: string, target: string, { observed_at, attempts }: TargetHead) {
  const move = `INSERT INTO event_target_heads VALUES (?, ?, ?, ?, ?)
    ON CONFLICT (device, event_id, target_id)
    DO UPDATE SET observed_at = excluded.observed_at, attempts = excluded.attempts`;
  statement(db, move).run(device, event, target, observed_at, attempts);
}

/** Whether this source commit is stored. Fails when it was stored with other content. */
export function commitRecorded(
  db: Database,
  device: string,
  sourceCommitId: string | undefined,
  signature: string,
  legacyDigest: string,
): boolean {
  // Without a commit id there is nothing to recognise, so the save goes on.
  if (!sourceCommitId) return false;
  const receipt = statement<[string, Buffer], { digest: Buffer }>(
    db,
    'SELECT digest FROM event_commit_receipts WHERE device = ? AND source_key = ?',
  ).get(device, commitKey(sourceCommitId));
  // toString('hex') gives lower case, so the signature has to be lower case too or it counts as a
  // conflict.
  if (receipt) return same(receipt.digest.toString('hex'), signature);
  // An observation from before the receipts holds no attempts, so it is compared by the digest of
  // its event and not by the signature.
  const legacy = statement<[string, string], { digest: string }>(
    db,
    `SELECT json_extract(payload, '$.content_digest') AS digest FROM event_observations
     WHERE device = ? AND source_commit_id = ?`,
  ).get(device, sourceCommitId);
  return legacy !== undefined && same(legacy.digest, legacyDigest);
}

/**
 * The only result is true; a difference leaves by the exception. That way a commit id used again
 * for other facts can't pass as already recorded.
 */
function same(stored: string, given: string): true {
  if (stored !== given) throw new Failure('domain_source_commit_conflict');
  return true;
}

export function addReceipt(db: Database, device: string, sourceCommitId: string, event: string, signature: string) {
  statement(db, 'INSERT INTO event_commit_receipts VALUES (?, ?, ?, ?)').run(
    device,
    commitKey(sourceCommitId),
    event,
    Buffer.from(signature, 'hex'),
  );
}

/**
 * Lookup and insert must use this same form, or a stored commit would not be found again.
 */
const commitKey = (sourceCommitId: string) => Buffer.from(hash(sourceCommitId), 'hex');

interface ChangeRow {
  payload: string;
  content_id: string;
  changed_targets: string;
  attempts: string;
}

/** Every observation in full, of one event, of several or of all, in history order. */
export function historyRows(db: Database, device: string, events?: string | readonly string[]): HistoryRow[] {
  // One JSON array is bound, however many ids there are. An empty list chooses nothing, while
  // undefined drops the condition and reads all events of the device.
  const ids = events === undefined ? [] : [JSON.stringify(typeof events === 'string' ? [events] : events)];
  const chosen = events === undefined ? '' : 'AND event_id IN (SELECT value FROM json_each(?))';
  const contents = new Map<string, Content>();
  const bodies = `SELECT id, body FROM event_contents WHERE device = ? ${chosen}`;
  for (const { id, body } of statement<string[], { id: string; body: string }>(db, bodies).iterate(device, ...ids)) {
    contents.set(id, JSON.parse(body) as Content);
  }
  const legacy = `SELECT payload FROM event_observations WHERE device = ? ${chosen}`;
  const rows = statement<string[], { payload: string }>(db, legacy)
    .all(device, ...ids)
    .map(({ payload }) => JSON.parse(payload) as HistoryRow);
  const changes = `SELECT payload, content_id, changed_targets, attempts FROM event_changes WHERE device = ? ${chosen}`;
  for (const row of statement<string[], ChangeRow>(db, changes).iterate(device, ...ids)) {
    const observation = JSON.parse(row.payload) as HistoryRow;
    // The content is spread shallowly, so rows with the same content share its nested values:
    // changing one in place would show in the others.
    observation.event = { ...contents.get(row.content_id)!, ...observation.event };
    observation.changed_targets = JSON.parse(row.changed_targets) as string[];
    observation.attempts = JSON.parse(row.attempts) as Attempts;
    rows.push(observation);
  }
  return rows.sort(inHistoryOrder);
}

/** One event's observations without its content. `includeOrigin` adds whose event it was at that time. */
export function processHistoryRows(db: Database, device: string, event: string, includeOrigin = false): ProcessRow[] {
  const origin = includeOrigin
    ? `json_extract(body, '$.source_event_id') AS source_event_id, json_extract(body, '$.provider') AS provider`
    : 'NULL AS source_event_id, NULL AS provider';
  // Both forms end so that the shared conditions can follow. USING merges device and event_id,
  // which keeps these names unambiguous after the join.
  const content = includeOrigin
    ? 'JOIN event_contents AS content USING (device, event_id) WHERE content.id = content_id AND'
    : 'WHERE';
  const all = `
    SELECT payload, changed_targets, attempts, ${origin} FROM event_changes ${content} device = :device AND event_id = :event
    UNION ALL
    SELECT payload, NULL, NULL, NULL, NULL FROM event_observations WHERE device = :device AND event_id = :event`;
  const rows = statement<[object], Record<keyof ChangeRow | 'source_event_id' | 'provider', string | null>>(db, all);
  return rows
    .all({ device, event })
    .map((row): ProcessRow => {
      const observation = JSON.parse(row.payload!) as Stored<'event_observations'>;
      const { id, source_commit_id, recorded_at, sequence, occurrence_kind } = observation;
      // The payload of a change lacks source_event_id and provider, so they come from the joined
      // body. An older payload has them itself, which is what the fallbacks below use.
      const { targets, source_event_id, provider } = observation.event;
      return {
        id,
        source_commit_id,
        recorded_at,
        sequence,
        occurrence_kind,
        event: {
          targets,
          ...(includeOrigin && {
            source_event_id: row.source_event_id ?? source_event_id,
            provider: (row.provider as EventBody['provider'] | null) ?? provider,
          }),
        },
        changed_targets: row.changed_targets === null ? null : (JSON.parse(row.changed_targets) as string[]),
        attempts: row.attempts === null ? null : (JSON.parse(row.attempts) as Attempts),
      };
    })
    .sort(inHistoryOrder);
}

type Position = Pick<ProcessRow, 'id' | 'recorded_at' | 'sequence'>;

export function inHistoryOrder(a: Position, b: Position): number {
  // Each `||` goes on only when the difference is 0. Null counts as 0: at the same recorded_at, a
  // row without a sequence comes before one with sequence 3.
  return (a.recorded_at ?? 0) - (b.recorded_at ?? 0) || (a.sequence ?? 0) - (b.sequence ?? 0) || compareIds(a.id, b.id);
}
