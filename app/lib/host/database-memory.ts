import { fileStamp } from './events/journal-folders.js';

/** Remembers what was last read from SQLite files until somebody writes to them: opening one costs far more than a look. */
export function createDatabaseMemory<Value>() {
  let last: { stamp: string; value: Value } | null = null;
  return (files: readonly string[], what: string, read: () => Value): Value => {
    const moved = fileStamp(...files.flatMap((file) => [file, `${file}-wal`]));
    const stamp = moved && `${what} ${moved}`;
    if (stamp !== null && last?.stamp === stamp) return last.value;
    const value = read();
    last = stamp === null ? null : { stamp, value };
    return value;
  };
}
