import type { TaskResult, Target } from '../store/records.js';

/** One batch for one conversation. */
export type Order = {
  target: Target;
  /** Names the run: an agent never starts a second one under it. */
  batch: string;
} & (
  | { message: string }
  /** An earlier process was handing it over, or, with `heard`, had done so. */
  | { message?: undefined; heard: boolean }
);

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

/** Runs out after so many milliseconds in which the computer was awake: agents sleep with it. */
export function timeLimit(milliseconds: number): () => boolean {
  const end = performance.now() + milliseconds;
  return () => performance.now() > end;
}

/** A way to the conversations of one kind of agent. */
export interface Agent {
  /** Fails with a code unless the conversation can take a message now. */
  check(target: Target): Promise<void>;
  /** Hands over, or finds what was handed over, and stays with it to its end. */
  run(order: Order, progress: Progress): Promise<Outcome>;
}
