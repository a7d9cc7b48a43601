import type { ChildProcess, fork } from 'node:child_process';
import { Failure } from '../../../contracts/failure.js';
import { accountStores } from '../accounts.js';
import { takeCleanEnd } from './clean-end.js';

interface Dependencies {
  fork: typeof fork;
  /** The path of `worker.ts` beside this module, or of what it was bundled into. */
  worker: string;
  /** The account's stores can't be used. It may turn out when they were opened already. */
  failed: (statePath: string, error: Failure) => void;
}

/** `replace-damaged` is for the stores of one account. */
export type Order = 'verify-first' | 'open-first' | 'replace-damaged';

export type WorkerMessage =
  { opened: true } | { percent: number } | { failed: string; error: string } | { error: string | null };

/**
 * `migrateAccountDomains` in a process of its own: reading every record takes minutes for a long history,
 * and the window has to answer meanwhile. After a clean end the stores are opened first, and read then.
 */
export function createAccountMigration({ fork, worker, failed }: Dependencies) {
  let child: ChildProcess | undefined;
  let percent: number | null = null;

  async function run(order: Order, place: string, applicationVersion = ''): Promise<void> {
    const running = fork(worker, [order, place, applicationVersion, String(process.pid)]);
    child = running;
    let opened = false;
    try {
      await new Promise<void>((resolve, reject) => {
        let error: string | null = 'storage_migration_failed';
        running.on('message', (message: WorkerMessage) => {
          if ('failed' in message) failed(message.failed, new Failure(message.error));
          else if ('error' in message) ({ error } = message);
          else if ('percent' in message) percent = opened ? null : message.percent;
          else {
            opened = true;
            resolve();
          }
        });
        running.once('error', reject);
        running.once('close', () => {
          if (child === running) child = undefined;
          if (error === null) resolve();
          else reject(new Failure(error));
        });
      });
    } finally {
      percent = null;
    }
  }

  return {
    async migrate(root: string, { applicationVersion = '' } = {}): Promise<void> {
      const order = takeCleanEnd(root, applicationVersion) ? 'open-first' : 'verify-first';
      if (accountStores(root).length > 0) await run(order, root, applicationVersion);
    },
    /** Nobody may be at work in the account's stores. */
    replaceDamaged: (statePath: string) => run('replace-damaged', statePath),
    /** How much of the stores has been read while the start waits for it. */
    percent: () => percent,
    /** Safe at any moment: the next start carries on. */
    stop: () => void child?.kill('SIGKILL'),
  };
}
