import { linesOf } from '../../app/lib/host/lines.js';
import { inWords, type Turn } from './script.js';

/** What the user of a terminal says: the words behind the command first, then a line each. */
export async function* typed(words: readonly string[]): AsyncGenerator<string> {
  if (words.length) yield words.join(' ');
  yield* linesOf(process.stdin);
}

/** What a terminal shows of an answer. A program that reads along gets all of it, in a line. */
export const shown = (answer: Turn | Turn[] | null): string =>
  process.stdout.isTTY ? inWords([answer ?? []].flat().flatMap(({ steps }) => steps)) : JSON.stringify(answer);
