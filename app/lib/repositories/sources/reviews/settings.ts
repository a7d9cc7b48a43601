/*
 * Keeps two settings of the review file, each in a table that holds a single row. Called without a
 * value, both functions read and fall back to a default; called with one, they replace the row and
 * return what they stored.
 */
import type { BrowserCheck } from '../../../contracts/sources/reviews.js';
import { statement } from '../../storage/sqlite.js';
import { readReviews, writeReviews, type ReviewContext } from './review-file.js';

/** Whether conversations may begin new rounds. Given a value, it becomes that. */
export function collaborationEnabled(context: ReviewContext, value?: boolean): boolean {
  // Compares with `undefined` because `false` is a value to be saved.
  if (value === undefined) {
    return readReviews(context, 'collaboration_settings', true, (db) => {
      const row = statement<[], { enabled: number }>(db, 'SELECT enabled FROM collaboration_settings').get();
      // Without a row this is `undefined !== 0`, so collaboration is on until a 0 is stored.
      return row?.enabled !== 0;
    });
  }
  const save = `INSERT INTO collaboration_settings VALUES (1, ?)
    ON CONFLICT (id) DO UPDATE SET enabled = excluded.enabled`;
  writeReviews(context, (db) => statement(db, save).run(Number(value)));
  return value;
}

/** The last look for the reviewers' browser extension. Given a version, this is the last one. */
export function browserCheck(context: ReviewContext, version?: string): BrowserCheck | null {
  if (version === undefined) {
    const last = 'SELECT version, checked_at FROM browser_check';
    return readReviews(context, 'browser_check', null, (db) => statement<[], BrowserCheck>(db, last).get() ?? null);
  }
  // The fixed id 1 makes every later save an update of the same row.
  const save = `INSERT INTO browser_check VALUES (1, ?, ?)
    ON CONFLICT (id) DO UPDATE SET version = excluded.version, checked_at = excluded.checked_at`;
  const check = { version, checked_at: Date.now() };
  writeReviews(context, (db) => statement(db, save).run(check.version, check.checked_at));
  return check;
}
