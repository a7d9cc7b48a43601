import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import { bindingsAreDamaged } from '../../artifacts/damaged-bindings.js';
import { mendInbox } from '../../reception/signal-file.js';
import { mendReviews, reviewFiles } from '../../sources/reviews/review-file.js';

/**
 * Renews what is damaged of the databases that the Bridge writes to as well, before it runs. The bindings are the
 * user's: they wait for a word from them.
 */
export function mendNeighbours(statePath: string): void {
  const data = join(dirname(statePath), 'data');
  const inboxes = readdirSync(data).filter((name) => name.startsWith('signals-') && name.endsWith('.sqlite'));
  for (const name of inboxes) tried(() => mendInbox(join(data, name)));
  for (const file of reviewFiles(statePath)) tried(() => mendReviews(file));
  if (bindingsAreDamaged(statePath)) throw new Failure('artifact_storage_corrupt');
}

function tried(run: () => void): void {
  try {
    run();
  } catch {
    // Nobody is kept out of the account for it. Whoever works with the file says what is wrong.
  }
}
