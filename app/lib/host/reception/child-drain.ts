import type { ChildProcess } from 'node:child_process';

/** Asks a child to finish its work and waits for its end, however long the work takes. It is never killed. */
export function drainChild(child: ChildProcess, onWaiting = () => {}): Promise<void> {
  const ended = () => child.pid === undefined || child.exitCode !== null || child.signalCode !== null;
  return new Promise<void>((resolve, reject) => {
    const settle = (done: () => void) => {
      child.off('exit', exited);
      child.off('error', failed);
      done();
    };
    const exited = () => settle(resolve);
    const failed = (error: Error) => settle(() => reject(error));
    // Before anything else: the callback may let other events run.
    child.on('exit', exited);
    child.on('error', failed);
    try {
      if (!ended()) onWaiting();
      if (!ended()) child.kill('SIGUSR1');
      if (ended()) exited();
    } catch (error) {
      failed(error as Error);
    }
  });
}
