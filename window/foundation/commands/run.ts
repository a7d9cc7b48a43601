import { receiverProblem } from '../views/receiver-problem.js';
import type { WindowState } from '../state.js';
import type { Toasts } from '../toasts.js';

interface Deps {
  state: WindowState;
  toasts: Toasts;
  generation(): number;
  errorText(error: unknown): string;
  localize(text: string): string;
  pollStatus(): Promise<unknown>;
  inlineNoticeVisible(): boolean;
}

export type Run = <Answer>(key: string, task: () => Promise<Answer>, success?: string) => Promise<Answer | undefined>;
export type Action = <Answer>(
  key: string,
  task: () => Promise<Answer>,
  success?: string,
) => Promise<Answer | undefined | null>;

/** Their screens tell the failure where it belongs. */
const toldInPlace = new Set(['pluginUpdate', 'logs', 'localData']);

/** Failures that say the login is over; the next status tells what became of it. */
const loginFailure = /^(?:.*Error: )?(?:api_key_invalid|account_deleted|login_required)$/s;

/** Runs what the user or the shell started, each key once at a time, and shows how it went. */
export function createCommandRunner(deps: Deps): { run: Run; action: Action } {
  const { state, toasts, generation, errorText, localize } = deps;
  /** The regular look at the status says once that it fails, not every five seconds. */
  let statusFailureShown = false;

  const pollQuietly = () => deps.pollStatus().catch(() => {});

  function isShownElsewhere(key: string): boolean {
    if (toldInPlace.has(key)) return true;
    if (key === 'refresh' && !state.initialized) return true;
    if (key === 'runtime') return deps.inlineNoticeVisible() || receiverProblem(state.status) !== null;
    return key === 'status' && statusFailureShown;
  }

  async function run<Answer>(key: string, task: () => Promise<Answer>, success = ''): Promise<Answer | undefined> {
    if (state.busy[key]) return undefined;
    const begun = generation();
    state.busy[key] = true;
    delete state.errors[key];
    try {
      const answer = await task();
      if (key === 'status') statusFailureShown = false;
      const canceled = (answer as { canceled?: boolean } | null | undefined)?.canceled;
      if (success && !canceled && begun === generation()) toasts.success(localize(success));
      return answer;
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      if (loginFailure.test(message)) await pollQuietly();
      if (key === 'runtime') await pollQuietly();
      if (begun === generation()) {
        const text = errorText(error);
        const isFirstRead = key === 'refresh' && !state.initialized;
        state.errors[key] = text;
        if (!isShownElsewhere(key)) toasts.error(localize(text));
        if (key === 'status' || isFirstRead) statusFailureShown = true;
      }
      throw error;
    } finally {
      delete state.busy[key];
    }
  }

  return {
    run,
    action: (key, task, success) => run(key, task, success).catch(() => null),
  };
}
