import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import SQLite from 'better-sqlite3';
import {
  advance,
  clearStoredHistory,
  domainDB,
  domainFile,
  migrateDomains,
  openDomainFile,
  put,
  transaction,
  withDomainStorage,
  type Progress,
} from '../../../app/lib/repositories/storage/index.js';
import { mendNeighbours } from '../../../app/lib/repositories/storage/upgrade/neighbours.js';
import { endBeforeCall } from '../sudden-end.js';
import { device, eventRecord } from './records.js';

/* A process that works on a store, and ends itself without warning where a test wants it to. */

export interface Task {
  statePath: string;
  work: 'enter' | 'clear' | 'hold' | 'write' | 'mend';
  /** Dies just before this one of its calls to SQLite and the file system. */
  dieAtCall?: number;
  /** Dies as soon as this phase is reported. */
  dieAtPhase?: string;
}

const { statePath, work, dieAtCall, dieAtPhase } = JSON.parse(process.argv[2]!) as Task;
const die = () => process.kill(process.pid, 'SIGKILL');

const calls = endBeforeCall(dieAtCall);
const statement = new SQLite(':memory:').prepare('SELECT 1');
calls.count(SQLite.prototype, 'exec', 'pragma', 'close');
calls.count(Object.getPrototypeOf(statement), 'run', 'all');
calls.count(fs, 'mkdirSync', 'openSync', 'fsyncSync', 'renameSync', 'linkSync');
syncBuiltinESMExports();

const onProgress = ({ phase, domain }: Progress) => {
  if (dieAtPhase === phase || dieAtPhase === `${phase} ${domain}`) die();
};

const works: Record<Task['work'], () => unknown> = {
  enter: () => void migrateDomains(statePath, { onProgress }),
  clear: () => clearStoredHistory(statePath, device, { onProgress }),
  mend: () => mendNeighbours(statePath),
  hold: () =>
    withDomainStorage(statePath, () => {
      // Neither of these may let go of the gate.
      openDomainFile(domainFile(statePath, 'coordination-lock')).close();
      domainDB(statePath, 'events', () => undefined);
      fs.writeSync(1, 'entered\n');
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    }),
  write() {
    for (let index = 0; ; index++) {
      domainDB(statePath, 'events', (db) =>
        transaction(db, () => {
          put(db, 'events', device, eventRecord(`written ${process.pid} ${index}`));
          advance(db, device);
        }),
      );
      fs.writeSync(1, 'saved\n');
    }
  },
};
await works[work]();
fs.writeSync(1, `calls ${calls.made}\n`);
