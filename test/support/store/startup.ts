import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { runStartupMigrations } from '../../../app/lib/host/storage/startup-migrations.js';
import { endBeforeCall } from '../sudden-end.js';

/* A start of the application that ends without warning just before one of its calls to the file system. */

const { root, dieAtCall } = JSON.parse(process.argv[2]!) as { root: string; dieAtCall?: number };
const calls = endBeforeCall(dieAtCall);
calls.count(fs.promises, 'mkdir', 'open', 'rename', 'link', 'rm');
calls.count(fs, 'renameSync', 'linkSync');
syncBuiltinESMExports();
await runStartupMigrations(root, { applicationVersion: '1.0.0', migrateAccounts() {}, log: async () => {} });
fs.writeSync(1, `calls ${calls.made}\n`);
