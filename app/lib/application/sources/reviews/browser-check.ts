import type { BrowserCheck } from '../../../contracts/sources/reviews.js';
import type { TimerHandle, Timers } from '../../../contracts/time.js';
import type {
  AuthorizationListener,
  CallbackRequest,
  CallbackResult,
} from '../../../host/account/authorization-listener.js';
import { browserCheck, type ReviewContext } from '../../../repositories/sources/reviews/index.js';

interface Dependencies {
  context(): ReviewContext;
  listener(): AuthorizationListener;
  newState(): string;
  /** Shows a page in the user's browser. */
  open(address: string): Promise<unknown>;
  changed(): void;
  timers: Timers;
}

const patience = 300_000;
const versionForm = /^(missing|\d+(\.\d+){1,3})$/;

/** Finds out whether the user's browser has the reviewers' extension: its page on the service tells. */
export function createBrowserExtensionCheck({
  context: capture,
  listener: listen,
  newState,
  open,
  changed,
  timers,
}: Dependencies) {
  let waiting: { listener: AuthorizationListener; timer: TimerHandle } | undefined;

  function stop(): void {
    if (!waiting) return;
    timers.clearTimeout(waiting.timer);
    void waiting.listener.close();
    waiting = undefined;
  }

  async function begin(): Promise<{ opened: true }> {
    const context = capture();
    stop();
    const state = newState();
    const listener = listen();
    const timer = timers.setTimeout(stop, patience);
    timer.unref?.();
    const mine = (waiting = { listener, timer });

    function answer({ method, path, state: given, code }: CallbackRequest): CallbackResult {
      const asked = waiting === mine && method === 'GET' && path === '/tavirn/browser-check' && given === state;
      if (!asked || !versionForm.test(code ?? '')) return { status: 'expired' };
      browserCheck(context, code!);
      stop();
      changed();
      return { status: 'browser-checked' };
    }

    try {
      const port = await listener.listen(answer);
      context.assertCurrent();
      // The browser keeps a fragment to itself.
      await open(`${context.owner.baseURL}/collaborate/install#port=${port}&state=${state}`);
    } catch (error) {
      if (waiting === mine) stop();
      throw error;
    }
    return { opened: true };
  }

  return {
    check(action: 'check-browser' | 'last-check'): Promise<{ opened: true }> | BrowserCheck | null {
      if (action === 'check-browser') return begin();
      return browserCheck(capture());
    },
    stop,
  };
}
