import { Worker } from 'node:worker_threads';
import { codeOf } from '../../contracts/failure.js';
import { migrateAccountDomains } from './accounts.js';

/* The script of the process that `createAccountMigration` starts. */

const [root = '', applicationVersion = '', owner] = process.argv.slice(2);

// The work below never lets this thread look up, so another one notices when the application is gone:
// without an owner, this process would keep the next start waiting at the gate.
const watch = `setInterval(() => { if (process.ppid !== ${Number(owner)}) process.kill(process.pid, 'SIGKILL'); }, 200)`;
new Worker(watch, { eval: true, execArgv: [] }).unref();

let error: string | null = null;
try {
  migrateAccountDomains(root, { applicationVersion });
} catch (failure) {
  error = codeOf(failure);
}
process.send!({ error }, () => process.exit());
