import { Failure } from '../../../contracts/failure.js';
import { nativeID } from '../../artifacts/artifact-identity.js';

/**
 * How far the notes of one merge request have been relayed. A sweep reads them page by page, newest first, and may take
 * several passes; what is written meanwhile moves older notes to later pages. Times are Unix milliseconds.
 */
export interface NoteCursor {
  /** Earlier notes are never relayed. */
  since: number;
  /** Where the sweep goes on, in pages of 100. */
  page: number;
  /** The newest note that the sweep has met; null between sweeps. */
  upper: number | null;
  /** Relayed by earlier sweeps, by id, as far as the next one meets them again. */
  seen: Record<string, number>;
  /** Relayed by this sweep. */
  scanned: Record<string, number>;
}

interface NotesPage {
  /** Not relayed yet, by id. */
  fresh: Map<string, number>;
  upper: number | null;
  /** The sweep ends with it. */
  last: boolean;
}

/** Notes of the same moment may appear one after the other. */
const overlap = 1000;

/** For the next pass: what was deleted meanwhile has moved unread notes up, to the page before. */
export const resumed = <Cursor extends NoteCursor>(cursor: Cursor): Cursor => ({
  ...cursor,
  page: Math.max(1, cursor.page - 1),
});

export const newCursor = (since: number): NoteCursor => ({ since, page: 1, upper: null, seen: {}, scanned: {} });

/** `more`: others follow. `before`: the earlier parts of the same page, where it comes in parts. */
export function examinePage(cursor: NoteCursor, notes: unknown, more: boolean, before?: NotesPage): NotesPage {
  if (!Array.isArray(notes)) throw new Failure('gitlab_invalid_response');
  const fresh = new Map(before?.fresh);
  let { upper } = before ?? cursor;
  for (const note of notes) {
    const time = Date.parse(note?.created_at);
    if (Number.isNaN(time)) throw new Failure('gitlab_invalid_response');
    if (time < cursor.since) return { fresh, upper, last: true };
    upper = Math.max(upper ?? time, time);
    const id = nativeID(note.id, true);
    const known = Object.hasOwn(cursor.seen, id) || Object.hasOwn(cursor.scanned, id);
    // Such as "changed the description".
    if (!note.system && !known) fresh.set(id, time);
  }
  return { fresh, upper, last: !more };
}

export const withRelayed = <Cursor extends NoteCursor>(cursor: Cursor, id: string, time: number): Cursor => ({
  ...cursor,
  scanned: { ...cursor.scanned, [id]: time },
});

/** Once nothing of the page is left to relay. If that took a while, later notes may have moved up to it. */
export function turnPage<Cursor extends NoteCursor>(cursor: Cursor, { fresh, upper, last }: NotesPage): Cursor {
  if (!last) return { ...cursor, upper, page: fresh.size > 0 ? cursor.page : cursor.page + 1 };
  const since = Math.max(cursor.since, (upper ?? 0) - overlap);
  const relayed = Object.entries({ ...cursor.seen, ...cursor.scanned });
  const seen = Object.fromEntries(relayed.filter(([, time]) => time >= since));
  return { ...cursor, since, page: 1, upper: null, seen, scanned: {} };
}
