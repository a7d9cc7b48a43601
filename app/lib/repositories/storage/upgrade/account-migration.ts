import type { ChildProcess, fork } from 'node:child_process';
import { Failure } from '../../../contracts/failure.js';
import { accountStores } from '../accounts.js';
import { takeCleanEnd } from './clean-end.js';

interface Dependencies {
  fork: typeof fork;
  /** The path of `worker.ts` beside this module, or of what it was bundled into. */
  worker: string;
  /** A store that was opened quickly turned out to be damaged. */
  damaged: (error: Failure) => void;
}

export type WorkerMessage = { opened: true } | { percent: number } | { error: string | null };

/**
 * `migrateAccountDomains` in a process of its own: reading every record takes minutes for a long history,
 * and the window has to answer meanwhile. After a clean end the stores are opened first, and read then.
 */
export function createAccountMigration({ fork, worker, damaged }: Dependencies) {
  let child: ChildProcess | undefined;
  let percent: number | null = null;

  async function migrate(root: string, { applicationVersion = '' } = {}): Promise<void> {
    const openFirst = takeCleanEnd(root, applicationVersion);
    if (accountStores(root).length === 0) return;
    const order = openFirst ? 'open-first' : 'verify-first';
    const running = fork(worker, [root, applicationVersion, String(process.pid), order]);
    child = running;
    let opened = false;
    try {
      await new Promise<void>((resolve, reject) => {
        let answer: { error: string | null } | undefined;
        running.on('message', (message: WorkerMessage) => {
          if ('error' in message) answer = message;
          else if ('percent' in message) percent = opened ? null : message.percent;
          else {
            opened = true;
            resolve();
          }
        });
        running.once('error', reject);
        running.once('close', () => {
          if (child === running) child = undefined;
          const error = answer ? answer.error : 'storage_migration_failed';
          if (error === null) resolve();
          else if (!opened) reject(new Failure(error));
          else if (answer) damaged(new Failure(error));
        });
      });
    } finally {
      percent = null;
    }
  }

  return {
    migrate,
    /** How much of the stores has been read while the start waits for it. */
    percent: () => percent,
    /** Safe at any moment: the next start carries on. */
    stop: () => void child?.kill('SIGKILL'),
  };
}
