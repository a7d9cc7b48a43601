import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { runStartupMigrations } from '../../../app/lib/host/storage/startup-migrations.js';

/* A start of the application that ends without warning just before one of its calls to the file system. */

const { root, dieAtCall } = JSON.parse(process.argv[2]!) as { root: string; dieAtCall?: number };
let calls = 0;
function count(owner: any, ...names: string[]): void {
  for (const name of names) {
    const original = owner[name];
    owner[name] = (...values: unknown[]) => {
      if (++calls === dieAtCall) process.kill(process.pid, 'SIGKILL');
      return original(...values);
    };
  }
}
count(fs.promises, 'mkdir', 'open', 'rename', 'link', 'rm');
count(fs, 'renameSync', 'linkSync');
syncBuiltinESMExports();
await runStartupMigrations(root, { applicationVersion: '1.0.0', migrateAccounts: () => {} });
fs.writeSync(1, `calls ${calls}\n`);
