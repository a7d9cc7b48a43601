import { join } from 'node:path';
import type { Manifest } from '../../contracts/profile.js';
import { agentFacts } from '../../domain/runtimes/agents.js';
import { runCommand as run, type CommandOutput } from '../commands.js';
import { assertSocketPath } from '../openclaw/plugin-socket.js';
import { programToStart } from '../present-program.js';
import { writePrivate } from './protocol/private-files.js';
import type { InstallerOptions } from './setup/installation.js';

interface Dependencies {
  version: string;
  /** The folder of the current account. */
  directory(): string;
  /** The folder of all accounts. */
  spaces(): string;
  socket(): string;
  /** The executable that runs scripts. */
  node: string;
}

/** A command of an agent, for one of its homes. */
export type RunAgentCommand = (
  executable: string,
  args: readonly string[],
  home: string,
  limit?: number,
) => Promise<CommandOutput>;

/** What the agent starts, and goes on running, inherits the variable: the homes of other agents must stay theirs. */
export const createAgentCommands =
  (
    environment: () => NodeJS.ProcessEnv,
    homeVariable: string,
    /** Soon after the user wants to quit. */
    ended?: () => AbortSignal,
  ): RunAgentCommand =>
  async (executable, args, home, limit = 15_000) => {
    const env = { ...environment(), [homeVariable]: home };
    const program = await programToStart(executable, env);
    return run(program, args, { env, timeout: limit, maxOutput: 1024 * 1024, signal: ended?.() });
  };

/** What everything that deals with native runtimes needs to know of this desktop. */
export function createRuntimeHost(deps: Dependencies) {
  const { version, node } = deps;

  return {
    version: () => version,
    node: () => node,
    installationOptions: (
      runtime: string,
    ): Pick<InstallerOptions, 'directory' | 'socket' | 'node' | 'managedSpaces'> => {
      const socket = deps.socket();
      // The plugin couldn't reach the desktop.
      assertSocketPath(socket);
      return {
        directory: deps.directory(),
        socket,
        node,
        ...(agentFacts(runtime)?.sharesPlugin && { managedSpaces: deps.spaces() }),
      };
    },
    persistManifest: (manifest: Manifest) => writePrivate(join(manifest.root!, 'manifest.json'), manifest),
  };
}

export type RuntimeHost = ReturnType<typeof createRuntimeHost>;
