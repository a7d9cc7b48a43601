/*
 * Checks that taking comments doesn't slow down as old batches pile up. It fills one store with
 * closed batches, leaves a second one empty, and times the same arrivals in both, with the empty
 * store as the floor.
 */
import type { Database } from 'better-sqlite3';
import { createLedger } from '../../bridge/store/ledger.js';
import { openStore } from '../../bridge/store/store.js';
import { measure, type Goal } from '../measure.js';
import { withFolder } from './upkeep.js';

const past = 50_000;

/** What a comment costs the Bridge after so many batches, beside the first comments ever. */
export const measureTaking = (): Promise<Goal> =>
  withFolder(null, async (statePath) => {
    const open = (partition: string) => openStore({ statePath, partition });
    const [long, fresh] = [open('long'), open('fresh')];
    // One recursive statement writes all the rows. The remainder spreads them over bindings 0 to
    // 499, 100 closed batches for each.
    long.exec(`
      WITH RECURSIVE past (number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM past WHERE number < ${past})
      INSERT INTO batch (id, binding_id, artifact, discussion, conversation, state, first_at, last_at)
      SELECT number, number % 500, number % 500, '', '', 'closed', number, number FROM past`);
    const times = await measure(
      11,
      (round) => take(long, round),
      (round) => take(fresh, round),
    );
    for (const db of [long, fresh]) db.close();
    return { name: `Comments after ${past} batches`, ...times, ratio: 2 };
  });

function take(db: Database, round: number): void {
  const place = { artifact: '', discussion: '', conversation: '', target: null, size: 100 };
  // The 200 arrivals fall on 20 bindings, ten each. The round is part of the id, as in "3 17", so
  // a later round brings new comments and not repeats.
  const arrivals = Array.from({ length: 200 }, (_, number) => ({
    id: `${round} ${number}`,
    payload: {},
    place: { ...place, binding_id: String(number % 20) },
  }));
  createLedger({ db, now: Date.now, changed() {} }).take(arrivals);
}
