import type { TaskResult, Target } from '../store/ledger.js';

/** One batch for one conversation. */
export interface Order {
  /** Names the run: an agent never starts a second one under it. */
  batch: string;
  target: Target;
  message: string;
  /** An earlier process was handing it over, or had done so, at that time in milliseconds. */
  since?: number;
}

export interface Progress {
  /** The agent surely has it. */
  begun(): void;
  /** It waits for something, or, with the empty text, goes on. */
  waits(reason: string): void;
}

export type Outcome =
  /** The agent says that it is done. */
  | { kind: 'done'; details?: Details }
  /** It surely never heard of the batch. */
  | { kind: 'unheard'; error: string }
  | { kind: 'unclear'; error: string; details?: Details };

export type Details = Pick<TaskResult, 'exit_code' | 'duration_ms' | 'failure_cause' | 'permission_tools'>;

/** A way to the conversations of one kind of agent. */
export interface Agent {
  /** Fails with a code unless the conversation can take a message now. */
  check(target: Target): Promise<void>;
  /** Hands over, or finds what was handed over, and stays with it to its end. */
  run(order: Order, progress: Progress): Promise<Outcome>;
}
