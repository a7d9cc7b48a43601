import { atomicFile } from '../files.js';

/** Writes what may be longer than a text can be, and leaves other work its turn. */
export const writeTimelineFile = (path: string, timeline: object, guard: () => void): Promise<void> =>
  atomicFile(path, pieces(timeline), { beforePublish: guard });

/** So many members are turned into text at once: each may be as long as a comment can be. */
const portion = 20;
const pieceLength = 2 ** 20;

/** The same characters as of `JSON.stringify(value, null, 2)`, some of them at a time. */
export function* pieces(value: object): Generator<string> {
  let piece = '{';
  let separator = '\n';
  for (const [name, member] of Object.entries(value)) {
    if (member === undefined) continue;
    const opening = `  ${JSON.stringify(name)}: `;
    piece += separator + opening;
    separator = ',\n';
    if (!Array.isArray(member) || member.length === 0) {
      piece += textOf(name, member).slice(opening.length);
      continue;
    }
    for (let start = 0; start < member.length; start += portion) {
      const items = textOf(name, member.slice(start, start + portion));
      piece += (start ? ',' : '[') + items.slice(opening.length + '['.length, -'\n  ]'.length);
      if (piece.length < pieceLength) continue;
      yield piece;
      piece = '';
    }
    piece += '\n  ]';
  }
  yield `${piece}\n}`;
}

/** A member as it stands in the whole text, indented. */
const textOf = (name: string, member: unknown) =>
  JSON.stringify({ [name]: member }, null, 2).slice('{\n'.length, -'\n}'.length);
