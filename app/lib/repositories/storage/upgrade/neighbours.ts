import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import { bindingsAreSound } from '../../artifacts/damaged-bindings.js';
import { mendInbox } from '../../reception/signal-file.js';
import { mendReviews, reviewFiles } from '../../sources/reviews/review-file.js';

/**
 * Renews what is damaged of the databases that the Bridge writes to as well, before it runs. The bindings are the
 * user's: they wait for a word from them.
 */
export function mendNeighbours(statePath: string): void {
  const data = join(dirname(statePath), 'data');
  const inboxes = readdirSync(data).filter((name) => name.startsWith('signals-') && name.endsWith('.sqlite'));
  for (const name of inboxes) unlessRefused(() => mendInbox(join(data, name)));
  for (const file of reviewFiles(statePath)) unlessRefused(() => mendReviews(file));
  const sound = unlessRefused(() => bindingsAreSound(statePath));
  if (sound === false) throw new Failure('artifact_storage_corrupt');
}

/** Whoever works with a file says what else is wrong with it. */
function unlessRefused<Result>(run: () => Result): Result | undefined {
  try {
    return run();
  } catch (error) {
    if (!(error instanceof Failure)) throw error;
    return undefined;
  }
}
