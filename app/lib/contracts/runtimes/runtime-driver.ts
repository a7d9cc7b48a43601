import type { WorkContext } from '../../data-contracts/index.js';

/** Set for an executable of ours that is to run a script instead of the application. */
export const scriptModeVariable = 'DESKTOP_RUN_SCRIPT';

/**
 * How the Bridge reaches the conversation of a native runtime: one short process a step,
 * `<runtime_node> <runtime_helper> <command> <manifest.json>`, with the input on standard input and one JSON line back.
 */
export type DriverCommand = 'check' | 'send' | 'observe';

export interface DriverInput {
  context: WorkContext;
  /** The batch id. Sending it again never starts a second run. */
  reference: string;
  message: string;
  /** The `error` that the latest answer had. An observation ends as soon as there is other news. */
  known?: string;
}

export interface DriverAnswer {
  /**
   * "ready" answers a check. "pending" is queued or running, "unknown" has left no trace, and only "ok" and "error" are
   * final.
   */
  status: 'ready' | 'ok' | 'pending' | 'unknown' | 'error';
  /** "runtime_waiting_user" with "pending": the agent asks its user for something. */
  error?: string;
  failure_cause?: string;
  permission_tools?: string[];
}
