import { existsSync, statSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import { Worker } from 'node:worker_threads';
import { codeOf, systemCode } from '../../../contracts/failure.js';
import { domains } from '../../../storage-migrations/sqlite/index.js';
import { accountStores, eachAccount, migrateAccountDomains, openAccountDomains } from '../accounts.js';
import { domainFile } from '../files.js';
import type { Progress } from '../gate-context.js';
import { isCorrupt } from '../sqlite.js';
import type { Order, WorkerMessage } from './account-migration.js';
import { mendNeighbours } from './neighbours.js';
import { replaceDamagedStores } from './replacement.js';

/* The script of the process that `createAccountMigration` starts. */

const [order, place = '', applicationVersion = '', owner] = process.argv.slice(2) as [Order, ...string[]];

// The work below never lets this thread look up, so another one notices when the application is gone:
// without an owner, this process would keep the next start waiting at the gate.
const watch = `setInterval(() => { if (process.ppid !== ${Number(owner)}) process.kill(process.pid, 'SIGKILL'); }, 200)`;
new Worker(watch, { eval: true, execArgv: [] }).unref();

const send = (message: WorkerMessage, sent = () => {}) => process.send!(message, sent);

const sizeOf = (file: string) => (existsSync(file) ? statSync(file).size : 0);

/** Over all files, by their sizes. */
function createProgress() {
  const sizes = accountStores(place).flatMap((statePath) =>
    domains.map((domain) => sizeOf(domainFile(statePath, domain))),
  );
  const total = sizes.reduce((sum, size) => sum + size, 0);
  let before = 0;
  let told = 0;
  return ({ phase, share = 0 }: Progress) => {
    if (phase !== 'verifying') return;
    const percent = Math.floor((100 * (before + share * sizes[0]!)) / total);
    if (share === 1) before += sizes.shift()!;
    if (percent > told) send({ percent: (told = percent) });
  };
}

// After the stores: of two failures the later one is shown, and damaged bindings cost the user more.
const mendOthers = () => eachAccount(accountStores(place), mendNeighbours, failed);

function goOnBehind() {
  mendOthers();
  send({ opened: true });
  setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
}

// The engine's own texts aren't codes.
const codeIn = (error: unknown) => (isCorrupt(error) ? 'SQLITE_CORRUPT' : (systemCode(error) ?? codeOf(error)));
const failed = (statePath: string, error: unknown) => send({ failed: statePath, error: codeIn(error) });

let error: string | null = null;
try {
  if (order === 'replace-damaged') replaceDamagedStores(place);
  else {
    const options = { applicationVersion, onProgress: createProgress() };
    if (order === 'open-first') openAccountDomains(place, failed, goOnBehind, options);
    else {
      migrateAccountDomains(place, failed, options);
      mendOthers();
    }
  }
} catch (failure) {
  error = codeIn(failure);
}
send({ error }, () => process.exit());
