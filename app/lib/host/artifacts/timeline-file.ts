import { atomicFile } from '../files.js';

/** Writes what may be longer than a text can be, and leaves other work its turn. */
export const writeTimelineFile = (path: string, timeline: object, guard: () => void): Promise<void> =>
  atomicFile(path, pieces(timeline), { beforePublish: guard });

const pieceLength = 2 ** 20;

/** The same characters as of `JSON.stringify(value, null, 2)`, some of them at a time. */
export function* pieces(value: object): Generator<string> {
  let piece = '{';
  let separator = '\n';
  for (const [name, member] of Object.entries(value)) {
    if (member === undefined) continue;
    piece += `${separator}  ${JSON.stringify(name)}: `;
    separator = ',\n';
    if (!Array.isArray(member) || member.length === 0) {
      piece += indented(member, '  ');
      continue;
    }
    let start = '[\n    ';
    for (const item of member) {
      piece += start + indented(item, '    ');
      start = ',\n    ';
      if (piece.length < pieceLength) continue;
      yield piece;
      piece = '';
    }
    piece += '\n  ]';
  }
  yield `${piece}\n}`;
}

// Line breaks inside texts are escaped, so these are all between members.
const indented = (value: unknown, by: string) => (JSON.stringify(value, null, 2) ?? 'null').replaceAll('\n', `\n${by}`);
