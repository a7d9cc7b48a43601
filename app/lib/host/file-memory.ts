import { fileStamp } from './events/journal-folders.js';

/** Remembers what was last read from files until somebody writes to them. A database may be written beside its file. */
export function createFileMemory<Value>(lasts: (found: Awaited<Value>) => boolean = () => true) {
  let last: { stamp: string; value: Value } | null = null;
  return (files: readonly string[], what: string, read: () => Value): Value => {
    const moved = fileStamp(...files.flatMap((file) => [file, `${file}-wal`]));
    const stamp = moved && `${what} ${moved}`;
    if (stamp !== null && last?.stamp === stamp) return last.value;
    const value = read();
    const mine = stamp === null ? null : { stamp, value };
    last = mine;
    const forget = () => last === mine && (last = null);
    // What failed may work the next time.
    if (value instanceof Promise) value.then((found: Awaited<Value>) => lasts(found) || forget(), forget);
    else if (!lasts(value as Awaited<Value>)) forget();
    return value;
  };
}
