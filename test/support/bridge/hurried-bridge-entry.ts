/*
 * Hands the calls that count as writes to a counter before the Bridge is loaded, and with COUNT_IN
 * set appends the number made to that file on exit.
 */
import childProcess from 'node:child_process';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import SQLite from 'better-sqlite3';
import { endBeforeCall } from '../sudden-end.js';

/* The Bridge, which ends itself without warning just before one of its writes. */

const { DIE_AT_WRITE, COUNT_IN = '' } = process.env;
const writes = endBeforeCall(Number(DIE_AT_WRITE));
writes.count(SQLite.prototype, 'exec');
// The class of statements is reached through one made on a throwaway database in memory.
writes.count(Object.getPrototypeOf(new SQLite(':memory:').prepare('SELECT 1')), 'run');
writes.count(fs, 'writeFileSync', 'renameSync', 'linkSync');
writes.count(fs.promises, 'mkdir', 'open', 'rename', 'link', 'rm');
writes.count(childProcess, 'spawn');
// Carries the changed functions over to named imports of these modules.
syncBuiltinESMExports();

if (COUNT_IN) process.once('exit', () => fs.appendFileSync(COUNT_IN, String(writes.made)));
await import('../../../bridge/main.js');
