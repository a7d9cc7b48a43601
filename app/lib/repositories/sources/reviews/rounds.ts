import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import type { ConversationIdentity } from '../../../contracts/artifacts/relationship-snapshot.js';
import { Failure } from '../../../contracts/failure.js';
import type { WorkContext } from '../../../data-contracts/index.js';
import { conversation } from '../../../domain/artifacts/relationship-projection.js';
import { createFileMemory } from '../../../host/file-memory.js';
import { statement, transaction } from '../../storage/sqlite.js';
import { opened, readReviews, reviewFile, reviewFiles, writeReviews, type ReviewContext } from './review-file.js';

/** The conversation that a review is for. Without a context it is one of OpenClaw. */
export interface ReviewTarget {
  session: string;
  agent: string;
  work_context?: WorkContext;
  /** What the round's proofs name as its receiver. */
  reviewRoute?: string;
}

/** A round is `reopening` from before the request until its outcome is known, and `missing` once the service forgot it. */
export const roundStates = { draft: 0, open: 1, closed: 2, reopening: 3, unconfirmed: -1, missing: -2 } as const;
export type StoredState = (typeof roundStates)[keyof typeof roundStates];
const { draft, open, closed, reopening, unconfirmed, missing } = roundStates;

export interface StoredRound {
  id: string;
  /** With the same one the service gives the same round. */
  requestId: string;
  title: string;
  url: string;
  /** "/" for all of the website. */
  prefix: string;
  active: StoredState;
  target: ReviewTarget;
}

export type NewRound = Omit<StoredRound, 'active'>;

export interface ListedRound extends Pick<StoredRound, 'id' | 'title' | 'url' | 'active'> {
  conversation: ConversationIdentity;
}

type Row = Omit<StoredRound, 'target'> & { target: string };
const decode = (row: Row): StoredRound => ({ ...row, target: JSON.parse(row.target) as ReviewTarget });

const stored = 'SELECT id, request_id AS requestId, title, url, prefix, active, target FROM rounds';
/** In SQL: the latest attempt to reopen the round. */
const epoch = `IFNULL((SELECT epoch FROM round_lifecycle WHERE round_id = rounds.id), '')`;

export const reviewConversation = ({ owner }: ReviewContext, { session, agent, work_context }: ReviewTarget) =>
  conversation({ device_id: owner.deviceId, session_id: session, agent_id: agent, work_context });

export const roundState = (context: ReviewContext, id: string): StoredRound | undefined =>
  readReviews(context, 'rounds', undefined, (db) => find(db, id));

function find(db: Database, id: string): StoredRound | undefined {
  const row = statement<[string], Row>(db, `${stored} WHERE id = ?`).get(id);
  return row && decode(row);
}

/** Whether a round came of this request. */
export const isRequested = (context: ReviewContext, requestId: string): boolean =>
  readReviews(
    context,
    'rounds',
    false,
    (db) => statement(db, 'SELECT 1 FROM rounds WHERE request_id = ?').get(requestId) !== undefined,
  );

/** Names the latest attempt to reopen the round. */
export const roundEpoch = (context: ReviewContext, id: string): string =>
  readReviews(context, 'round_lifecycle', '', (db) => {
    const latest = statement(db, 'SELECT epoch FROM round_lifecycle WHERE round_id = ?').pluck();
    return (latest.get(id) as string | undefined) ?? '';
  });

/** Every relationship page asks for them. */
const remembered = createFileMemory<ListedRound[]>();

/** The newest first. */
export function listRounds(context: ReviewContext, drafts = false): ListedRound[] {
  context.assertCurrent();
  const shown = drafts ? stored : `${stored} WHERE active <> ${draft}`;
  return remembered([reviewFile(context)], shown, () =>
    readReviews(context, 'rounds', [], (db) =>
      statement<[], Row>(db, `${shown} ORDER BY rowid DESC`)
        .all()
        .map(decode)
        .map(({ id, title, url, active, target }) => {
          return { id, title, url, active, conversation: reviewConversation(context, target) };
        }),
    ),
  );
}

/** Keeps a new round as a draft. A known one has to be the same. */
export function saveRound(context: ReviewContext, round: NewRound): void {
  const { id, requestId, target, url, prefix, title } = round;
  const insert = `INSERT INTO rounds (id, request_id, target, url, prefix, title) VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (id) DO NOTHING`;
  const saved = writeReviews(context, (db) => {
    statement(db, insert).run(id, requestId, JSON.stringify(target), url, prefix, title);
    return find(db, id)!;
  });
  const isSame =
    saved.active >= 0 &&
    reviewConversation(context, saved.target).id === reviewConversation(context, target).id &&
    saved.url === url &&
    saved.prefix === prefix &&
    saved.title === title;
  if (!isSame) throw new Failure('review_route_conflict');
}

/* These answer how many rounds they changed: none, when somebody else was quicker. */

const update = (context: ReviewContext, change: string, ...values: unknown[]): number =>
  writeReviews(context, (db) => statement(db, `UPDATE rounds SET ${change}`).run(...values).changes);

export const activateRound = (context: ReviewContext, id: string) =>
  update(context, `active = ${open} WHERE id = ? AND active = ${draft}`, id);

export const confirmOpenRound = (context: ReviewContext, id: string, attempt: string) =>
  update(
    context,
    `active = ${open} WHERE id = ? AND active IN (${unconfirmed}, ${reopening}) AND ${epoch} = ?`,
    id,
    attempt,
  );

/** The attempt didn't open the round: it is in that state. */
export const rejectReopen = (context: ReviewContext, id: string, attempt: string, state: StoredState) =>
  update(context, `active = ? WHERE id = ? AND active = ${reopening} AND ${epoch} = ?`, state, id, attempt);

export const markRoundMissing = (context: ReviewContext, id: string) =>
  update(context, `active = ${missing} WHERE id = ? AND active <> ${missing}`, id);

export const reviseRound = (context: ReviewContext, id: string, values: { closed: true } | Revision) =>
  'closed' in values
    ? update(context, `active = ${closed} WHERE id = ? AND active IN (${draft}, ${open}, ${reopening})`, id)
    : update(context, 'title = ?, url = ? WHERE id = ?', values.title, values.startUrl, id);

interface Revision {
  title: string;
  startUrl: string;
}

/** Gives the attempt its name. */
export function beginReopen(context: ReviewContext, id: string): string {
  const attempt = randomUUID();
  const begin = `UPDATE rounds SET active = ${reopening} WHERE id = ? AND active <> ${missing}`;
  const note = `INSERT INTO round_lifecycle VALUES (?, ?)
    ON CONFLICT (round_id) DO UPDATE SET epoch = excluded.epoch`;
  writeReviews(context, (db) =>
    transaction(db, () => {
      if (statement(db, begin).run(id).changes === 0) throw new Failure('invalid_review_request');
      statement(db, note).run(id, attempt);
    }),
  );
  return attempt;
}

/** Those whose reopening has no known outcome. */
export const reopeningRounds = (context: ReviewContext): { id: string; epoch: string }[] =>
  readReviews(context, 'round_lifecycle', [], (db) =>
    statement<[], { id: string; epoch: string }>(
      db,
      `SELECT id, ${epoch} AS epoch FROM rounds WHERE active = ${reopening}`,
    ).all(),
  );

/** Those for which feedback may come. */
export const receivingRounds = (context: ReviewContext): string[] =>
  readReviews(context, 'rounds', [], (db) =>
    statement<[], { id: string }>(db, `SELECT id FROM rounds WHERE active NOT IN (${draft}, ${missing})`)
      .all()
      .map(({ id }) => id),
  );

interface FormerRound {
  file: string;
  id: string;
}

const rememberedFormer = createFileMemory<FormerRound[]>();

/** Of this computer's earlier device ids. Nobody asks for feedback to them any more, though people may still give it. */
export function formerRounds(context: ReviewContext): FormerRound[] {
  const files = reviewFiles(context.statePath).filter((file) => file !== reviewFile(context));
  const left = `SELECT id FROM rounds WHERE active NOT IN (${closed}, ${missing})`;
  return rememberedFormer(files, '', () =>
    files.flatMap((file) =>
      opened(file, (db) => statement<[], { id: string }>(db, left).all()).map(({ id }) => ({ file, id })),
    ),
  );
}

export const closeFormerRound = ({ file, id }: FormerRound): void =>
  opened(file, (db) => void statement(db, `UPDATE rounds SET active = ${closed} WHERE id = ?`).run(id));
