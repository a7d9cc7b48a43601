import { linesOf } from '../../app/lib/host/lines.js';

/** What the user of a terminal says: the words behind the command first, then a line each. */
export async function* typed(words: readonly string[]): AsyncGenerator<string> {
  if (words.length) yield words.join(' ');
  yield* linesOf(process.stdin);
}
