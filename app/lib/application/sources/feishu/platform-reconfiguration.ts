import type { OperationLease } from '../../../contracts/operations.js';

interface Dependencies {
  /** The Bridge, which is told the app's credentials when it starts. */
  receiving: {
    running(): boolean;
    /** Stops it, while agents may finish what they are doing. */
    drain(lease: OperationLease): Promise<void>;
    start(): Promise<unknown>;
  };
  canResume(): boolean;
}

interface Options {
  lease: OperationLease;
  disconnect?: boolean;
}

/** Runs a change of the app between the end of receiving and its next start. */
export function createPlatformReconfiguration({ receiving, canResume }: Dependencies) {
  return async (
    { assertCurrent }: { assertCurrent(): void },
    task: () => Promise<unknown>,
    { lease, disconnect = false }: Options,
  ): Promise<void> => {
    const wasRunning = receiving.running();
    const isCurrent = () => {
      try {
        assertCurrent();
        return true;
      } catch {
        return false;
      }
    };
    try {
      if (wasRunning) await receiving.drain(lease);
      assertCurrent();
      await task();
    } finally {
      if (wasRunning && isCurrent() && canResume()) {
        await receiving.start().catch((error: unknown) => {
          if (!disconnect) throw error;
        });
      }
    }
  };
}

export type Reconfigure = ReturnType<typeof createPlatformReconfiguration>;
