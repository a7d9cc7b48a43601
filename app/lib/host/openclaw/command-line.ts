import type { CommandOutput, RunCommand } from '../commands.js';

/** An OpenClaw executable and how to run it. */
export interface OpenClawCommandLine {
  agent: string;
  exec: RunCommand;
  env: NodeJS.ProcessEnv;
}

export interface OpenClawLimits {
  /** Milliseconds. */
  timeout: number;
  maxOutput?: number;
}

export const runOpenClaw = (
  { agent, exec, env }: OpenClawCommandLine,
  args: readonly string[],
  { timeout, maxOutput = 131_072 }: OpenClawLimits,
): Promise<CommandOutput> => exec(agent, args, { env, timeout, maxOutput });
