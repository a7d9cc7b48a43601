import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { runStartupMigrations } from '../../../app/lib/host/storage/startup-migrations.js';

/* A start of the application that ends without warning just before one of its calls to the file system. */

const { root, dieAtCall } = JSON.parse(process.argv[2]!) as { root: string; dieAtCall?: number };
let calls = 0;
for (const name of ['mkdir', 'open', 'rename', 'link', 'rm'] as const) {
  const original = fs.promises[name] as (...values: unknown[]) => Promise<unknown>;
  (fs.promises as any)[name] = (...values: unknown[]) => {
    if (++calls === dieAtCall) process.kill(process.pid, 'SIGKILL');
    return original(...values);
  };
}
syncBuiltinESMExports();
await runStartupMigrations(root, { applicationVersion: '1.0.0', migrateAccounts: () => {} });
fs.writeSync(1, `calls ${calls}\n`);
