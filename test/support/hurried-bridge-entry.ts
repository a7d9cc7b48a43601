/*
 * Counts the Bridge's writes to databases and files and its starts of processes, speeds up its
 * clock, and only then loads it. The replacements must be in place first, so the Bridge is
 * imported dynamically at the end.
 */
import childProcess from 'node:child_process';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import SQLite from 'better-sqlite3';

/* The Bridge in a hurry, which ends itself without warning just before one of its writes. */

const dieAtWrite = Number(process.env.DIE_AT_WRITE);
const speed = 10;

let writes = 0;
/**
 * With DIE_AT_WRITE at 3, two counted calls go through and the third kills the process before its
 * original runs. Without the variable the number is NaN, which equals no count.
 */
function count(owner: any, ...names: string[]): void {
  for (const name of names) {
    const original = owner[name];
    owner[name] = function (this: unknown, ...values: unknown[]) {
      if (++writes === dieAtWrite) process.kill(process.pid, 'SIGKILL');
      return original.apply(this, values);
    };
  }
}
count(SQLite.prototype, 'exec');
count(Object.getPrototypeOf(new SQLite(':memory:').prepare('SELECT 1')), 'run');
count(fs, 'writeFileSync', 'renameSync', 'linkSync');
count(fs.promises, 'mkdir', 'open', 'rename', 'link', 'rm');
count(childProcess, 'spawn');

const start = Date.now();
const now = Date.now.bind(Date);
// Two real seconds count as twenty here, and a timer of 5000 ms fires after 500.
Date.now = () => start + (now() - start) * speed;
const later = globalThis.setTimeout;
globalThis.setTimeout = ((run: () => void, after: number) => later(run, after / speed)) as typeof setTimeout;
syncBuiltinESMExports();

const { COUNT_IN = '' } = process.env;
if (COUNT_IN) process.once('exit', () => fs.appendFileSync(COUNT_IN, String(writes)));
await import('../../bridge/main.js');
