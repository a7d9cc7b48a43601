/**
 * Writes one line of the activity log. The message is a Chinese source text or a code.
 * Callers that don't care whether the line was written needn't wait: a failed write never goes unhandled.
 */
export type Log = (module: string, message: string, details?: Record<string, unknown>) => Promise<void>;

export interface Logger extends Log {
  prune(): Promise<void>;
  clear(): Promise<void>;
  /** Resolves when everything so far is written. */
  idle(): Promise<void>;
}
