import type { StartupStage } from '../../lib/contracts/desktop-status.js';

export interface Step {
  run(): unknown;
  /** Isn't begun, nor counts as done, once a quit was requested. */
  yieldsToQuit?: boolean;
}

interface Dependencies {
  steps: readonly Step[];
  quitRequested(): boolean;
  /** What the user waits for while the steps run. */
  stage(): Exclude<StartupStage, 'ready'>;
  failed(): void;
}

/**
 * Brings the application up, one step after the other, while its window is already open. A quit cuts it short;
 * if that quit fails, `finish` goes on where it stopped, so that nothing runs on data that was never read.
 */
export function createStartUp({ steps, quitRequested, stage, failed }: Dependencies) {
  let next = 0;
  let cutShort = false;
  let running: Promise<void> = Promise.resolve();
  let settle: (outcome: Promise<void> | void) => void;
  const started = new Promise<void>((resolve) => (settle = resolve));
  started.catch(failed);

  const complete = () => next === steps.length;

  async function proceed() {
    for (; !complete(); next++) {
      const { run, yieldsToQuit = false } = steps[next]!;
      cutShort = yieldsToQuit && quitRequested();
      if (!cutShort) await run();
      cutShort ||= yieldsToQuit && quitRequested();
      if (cutShort) return;
    }
  }

  function start() {
    running = proceed();
    running.then(
      () => complete() && settle(),
      () => settle(running),
    );
  }

  return {
    start,
    /** Settles when the steps have ended or were cut short. */
    settled: () => running,
    /** Settles when every step has run or one has failed: what asks for the account has to wait that long. */
    started: () => started,
    complete,
    stage: (): StartupStage => (complete() ? 'ready' : stage()),
    finish() {
      if (cutShort) start();
      return running;
    },
  };
}
