import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { linesOf } from './lines.js';

test('a line ends at a line feed alone, wherever the text was cut', async () => {
  const lines = ['{"a":"\u2028, \u2029, \u0085"}', '', '{\r"b": "评论 🙂"}', 'no end'];
  const bytes = Buffer.from(lines.join('\n'));
  for (const length of [1, 7, bytes.length]) {
    const parts = Array.from({ length: Math.ceil(bytes.length / length) }, (_, at) =>
      bytes.subarray(at * length, (at + 1) * length),
    );
    expect(await linesOf(Readable.from(parts, { objectMode: false })).toArray()).toEqual(lines);
  }
});
