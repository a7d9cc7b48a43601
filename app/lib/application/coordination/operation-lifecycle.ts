import type { OperationCoordinator, OperationLease, OperationLifecycle } from '../../contracts/operations.js';

export interface Dependencies {
  operations: OperationCoordinator;
  /** The official browser sign-in. */
  authorization: { drain(): Promise<unknown> };
  background: { stop(): Promise<unknown> };
  /** Stops receiving without remembering it as the user's wish. */
  receiver: { stop(): Promise<unknown> };
  /** Waits for the serial writers of account configuration, rules, preferences and maintenance cache. */
  writers(): Promise<unknown>;
  /** Starts the background scheduler and lets the receiver resume. */
  resume(): void;
  /** False while the application quits or installs an update. */
  canResume(): boolean;
}

export function createOperationLifecycle(deps: Dependencies): OperationLifecycle & { resumeWork(): void } {
  const { operations, authorization, background, receiver } = deps;

  /** After any transition. Does nothing while another one still holds the application still: that one resumes. */
  function resumeWork() {
    if (deps.canResume() && !operations.admissionClosed) deps.resume();
  }

  async function drain(reason: string, owner?: OperationLease) {
    const reopen = operations.closeAdmission(reason, { owner });
    try {
      // An account change can itself be the end of that sign-in.
      if (!owner) await authorization.drain();
      const others = { exclude: owner };
      await operations.allowTrustedCallbacks(async () => {
        await background.stop();
        await receiver.stop();
        await operations.drain(others);
      }, others);
      // A callback may have been admitted between the end of the drain and the end of its window.
      await operations.drain(others);
      await deps.writers();
      return reopen;
    } catch (error) {
      reopen();
      throw error;
    }
  }

  return {
    resumeWork,
    async prepare(reason, owner) {
      try {
        return await drain(reason, owner);
      } catch (error) {
        resumeWork();
        throw error;
      }
    },
    reserve(name, options) {
      const lease = operations.acquire(name, options);
      let reopen: (() => void) | undefined;
      const release = () => {
        lease();
        reopen?.();
        resumeWork();
      };
      return Object.assign(release, {
        // After a failure the work resumes with the release: beside the held lease it would be refused.
        async prepare() {
          reopen = await drain(name, lease);
        },
      });
    },
    async drainReceiver(owner) {
      await operations.allowTrustedCallbacks(
        async () => {
          await receiver.stop();
          await operations.drain({ exclude: owner, callbacksOnly: true });
        },
        { exclude: owner },
      );
    },
  };
}
