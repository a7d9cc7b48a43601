import { readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import { bindingsAreSound } from '../../artifacts/damaged-bindings.js';
import { mendInbox } from '../../reception/signal-file.js';
import { mendReviews } from '../../sources/reviews/review-file.js';

/**
 * Renews what is damaged of the databases that the Bridge writes to as well, before it runs. The bindings are the
 * user's: they wait for a word from them.
 */
export function mendNeighbours(statePath: string): void {
  const folder = dirname(statePath);
  for (const file of databases(join(folder, 'data'), 'signals-')) unlessRefused(() => mendInbox(file));
  for (const file of databases(folder, `${basename(statePath)}.reviews-`)) unlessRefused(() => mendReviews(file));
  const sound = unlessRefused(() => bindingsAreSound(statePath));
  if (sound === false) throw new Failure('artifact_storage_corrupt');
}

const databases = (folder: string, beginning: string): string[] =>
  readdirSync(folder)
    .filter((name) => name.startsWith(beginning) && name.endsWith('.sqlite'))
    .map((name) => join(folder, name));

/** Whoever works with a file says what else is wrong with it. */
function unlessRefused<Result>(run: () => Result): Result | undefined {
  try {
    return run();
  } catch (error) {
    if (!(error instanceof Failure)) throw error;
    return undefined;
  }
}
