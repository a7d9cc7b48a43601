/*
 * Fills the inbox that belongs to a state path with 1000 signals, then times reading one page of
 * 20 events from it. The floor is a plain query for the payload of every row in the signal table.
 */
import { dirname } from 'node:path';
import { withInbox } from '../../app/lib/repositories/reception/signal-file.js';
import { captureGithubSignals, signalDatabaseFile } from '../../app/lib/repositories/reception/signal-inbox.js';
import { readSignalEvents } from '../../app/lib/repositories/reception/signal-pages.js';
import { githubComment } from '../../test/support/signals.js';
import { partition } from '../../test/support/store/journal.js';
import { measure, type Goal } from '../measure.js';

const signals = 1000;
const pull = 20;

/** Every page of the event list also looks through the inbox, which never forgets a signal. */
export async function measureInbox(statePath: string, rounds: number): Promise<Goal> {
  const file = signalDatabaseFile(dirname(statePath), partition);
  // Batches begin at 0, 20 and so on up to 980, so the comments are numbered 0 to 999 without
  // gaps.
  for (let first = 0; first < signals; first += pull) {
    captureGithubSignals(
      file,
      Array.from({ length: pull }, (_, index) => githubComment(first + index)),
    );
  }
  const times = await measure(
    rounds,
    () => readSignalEvents(file, { limit: pull }, (read) => read(() => [])),
    () => withInbox(file, (db) => db.prepare('SELECT payload FROM signal').all()),
  );
  return { name: 'Page of 1000 saved signals', ...times, ratio: 3 };
}
