import type { ChildProcess, fork } from 'node:child_process';
import { Failure } from '../../contracts/failure.js';
import { accountStores } from './accounts.js';

export interface AccountMigrationDeps {
  fork: typeof fork;
  /** The path of `worker.ts` beside this module, or of what it was bundled into. */
  worker: string;
}

/**
 * `migrateAccountDomains` in a process of its own: reading every record takes minutes for a long history,
 * and the window has to answer meanwhile.
 */
export function createAccountMigration({ fork, worker }: AccountMigrationDeps) {
  let child: ChildProcess | undefined;

  async function migrate(root: string, { applicationVersion = '' } = {}): Promise<void> {
    if (accountStores(root).length === 0) return;
    const running = fork(worker, [root, applicationVersion, String(process.pid)]);
    child = running;
    try {
      await new Promise<void>((resolve, reject) => {
        let answer: { error: string | null } | undefined;
        running.once('message', (message: { error: string | null }) => (answer = message));
        running.once('error', reject);
        running.once('close', () => {
          const error = answer ? answer.error : 'storage_migration_failed';
          if (error === null) resolve();
          else reject(new Failure(error));
        });
      });
    } finally {
      child = undefined;
    }
  }

  return {
    migrate,
    /** Safe at any moment: the next start carries on. */
    stop: () => void child?.kill('SIGKILL'),
  };
}
