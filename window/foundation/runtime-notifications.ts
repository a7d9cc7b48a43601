/*
 * Turns each status into at most one message about the receiver, remembering which problem was
 * shown last and whether its message is still up.
 */
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import { receiverProblem, type ReceiverProblem } from './views/receiver-problem.js';

interface Deps {
  error(problem: ReceiverProblem): void;
  dismiss(): void;
  localize(text: string): string;
}

/** Shows a problem of the receiver once while it lasts, and not while the home page shows it in place. */
export function createRuntimeNotifications({ error, dismiss, localize }: Deps) {
  let remembered = '';
  let onScreen = false;

  function clear() {
    if (onScreen) dismiss();
    onScreen = false;
  }

  return {
    reset() {
      remembered = '';
      clear();
    },
    update(status: Partial<FullStatus>, { inlineVisible = false } = {}) {
      const problem = receiverProblem(status, localize);
      // The reason is part of it, so the same problem with a new reason is shown again.
      const identity = problem ? `${problem.id}:${problem.reason}` : '';
      const changed = identity !== remembered;
      if (changed || inlineVisible || problem?.retrying) clear();
      // Being on the home page alone doesn't forget: a message closed there stays closed
      // afterwards, while a problem first seen there is shown later.
      if (changed || problem?.retrying) remembered = '';
      if (inlineVisible || !problem || problem.retrying || identity === remembered) return;
      remembered = identity;
      onScreen = true;
      error(problem);
    },
  };
}
