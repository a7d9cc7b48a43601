import type { CommandOutput, RunCommand } from '../commands.js';
import { programToStart } from '../present-program.js';

/** An OpenClaw executable and how to run it. */
export interface OpenClawCommandLine {
  agent: string;
  exec: RunCommand;
  env: NodeJS.ProcessEnv;
}

/** Milliseconds. On a busy computer OpenClaw takes half a minute only to start. */
export const openClawLimits = {
  /** For each command that has none of its own. */
  usual: 30_000,
  /** For the gateway's answer to a command that has started. */
  gateway: 10_000,
  install: 60_000,
  enable: 120_000,
  /** It lets the running work end, for about a minute. Its option to wait longer would hold up all other work too. */
  reload: 90_000,
};

export const runOpenClaw = async (
  { agent, exec, env }: OpenClawCommandLine,
  args: readonly string[],
  { timeout = openClawLimits.usual, maxOutput = 131_072 }: { timeout?: number; maxOutput?: number } = {},
): Promise<CommandOutput> => exec(await programToStart(agent, env), args, { env, timeout, maxOutput });
