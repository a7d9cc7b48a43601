import { Transform, type Readable } from 'node:stream';

/**
 * The lines of a text, for programs that speak in JSON. Node's own reader also ends a line at separators that JSON
 * leaves within its texts.
 */
export function linesOf(input: Readable): AsyncIterable<string> & Readable {
  let begun = '';
  const lines = new Transform({
    decodeStrings: false,
    readableObjectMode: true,
    transform(text: string, _encoding, done) {
      const [end = '', ...others] = text.split('\n');
      begun += end;
      for (const next of others) {
        this.push(begun);
        begun = next;
      }
      done();
    },
    flush: (done) => done(null, begun || undefined),
  });
  return input.setEncoding('utf8').pipe(lines);
}
