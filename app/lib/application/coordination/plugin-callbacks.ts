import type { OperationCoordinator, OperationLease, WithPluginCallback } from '../../contracts/operations.js';
import type { Timers } from '../../contracts/time.js';

interface Dependencies {
  operations: OperationCoordinator;
  timers: Pick<Timers, 'setTimeout' | 'clearTimeout'>;
}

/** The agents' plugins give up after 45 seconds, and the call itself takes its time. */
const patience = 20_000;

/** Agents call whenever they like, so their calls wait for each other. Only a transition refuses them at once. */
export function createPluginCallbacks({ operations, timers }: Dependencies): WithPluginCallback {
  const transition = () =>
    !operations.drainingCallbacks && (operations.connectionBusy || operations.busy('openclaw-integration'));

  async function admitted(name: string): Promise<OperationLease> {
    let late = false;
    let giveUp = () => {};
    const limit = new Promise<void>((resolve) => (giveUp = resolve));
    const timer = timers.setTimeout(() => {
      late = true;
      giveUp();
    }, patience);
    try {
      for (;;) {
        try {
          return operations.acquire(name);
        } catch (error) {
          if (late || transition()) throw error;
        }
        await Promise.race([operations.released(), limit]);
      }
    } finally {
      timers.clearTimeout(timer);
    }
  }

  return async (name, task) => {
    const lease = await admitted(name);
    try {
      return await task(lease);
    } finally {
      lease();
    }
  };
}
