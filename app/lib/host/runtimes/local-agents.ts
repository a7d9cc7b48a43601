import { delimiter, isAbsolute, join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import { agentFacts } from '../../domain/runtimes/agents.js';
import { CommandError, type RunCommand } from '../commands.js';
import { isExecutable } from '../present-program.js';
import type { Candidate, Computer, NativeAgent, Places } from './agent.js';
import { nativeAgent } from './agents.js';

export interface Dependencies {
  run: RunCommand;
  platform: NodeJS.Platform;
  /** The user's home folder. */
  home: string;
  environment: NodeJS.ProcessEnv;
}

export interface DetectOptions {
  /** Only terminal executables, or only those inside desktop applications. */
  source?: 'any' | 'cli' | 'desktop';
  applicationDirectories?: readonly string[];
}

export interface LocalAgent {
  binary: string;
  version: string;
}

const maxOutput = 8192;

/** The version in the output of `--version`, '' when there is none. */
export function localVersion(runtime: string, output: string): string {
  const line = output.trim().split(/\r?\n/, 1)[0]!;
  return nativeAgent(runtime)?.versionIn?.(line) ?? /\bv?(\d+\.\d+\.\d+)\b/.exec(line)?.[1] ?? '';
}

/** Finds the agents on this computer. It asks them for their version and configuration, and writes nothing. */
export function createLocalAgents({ run, platform, home, environment }: Dependencies) {
  const computerWith = (path: string): Computer => ({
    platform,
    home,
    environment,
    async ask(binary, args, timeout) {
      const { stdout } = await run(binary, args, { env: { ...environment, PATH: path }, timeout, maxOutput });
      return stdout;
    },
  });

  function placesFor(command: string, path: string, options: DetectOptions): Places {
    const { source = 'any' } = options;
    const usual = platform === 'darwin' ? ['/Applications', join(home, 'Applications')] : [];
    const folders = source === 'cli' ? [] : (options.applicationDirectories ?? usual);
    const searched = source === 'desktop' ? [] : path.split(delimiter).filter(isAbsolute);
    return {
      ...computerWith(path),
      source,
      terminal: searched.map((folder) => ({ file: join(folder, command) })),
      inApplications: (names, resources) =>
        folders.flatMap((folder) =>
          names.flatMap((name) =>
            resources.map((resource) => ({ file: join(folder, name, 'Contents/Resources', resource) })),
          ),
        ),
    };
  }

  async function versionOf(runtime: string, agent: NativeAgent, binary: string, path: string): Promise<string> {
    const computer = computerWith(path);
    try {
      return localVersion(runtime, await computer.ask(binary, ['--version'], 5000));
    } catch (error) {
      const stopped = error instanceof CommandError && (error.timedOut || error.tooLong);
      return (stopped && (await agent.versionWhenSlow?.(computer, binary))) || '';
    }
  }

  return {
    async detectLocalAgent(
      runtime: string,
      path: string,
      binary?: string,
      options: DetectOptions = {},
    ): Promise<LocalAgent> {
      const { command } = agentFacts(runtime) ?? {};
      const agent = nativeAgent(runtime);
      if (!agent || !command) throw new Failure('invalid_runtime_action');
      const candidates: readonly Candidate[] = binary
        ? [{ file: binary }]
        : await agent.candidates(placesFor(command, path, options));
      let silent = false;
      for (const { file, mayBeSilent } of candidates) {
        if (!isAbsolute(file)) throw new Failure('runtime_executable_required');
        if (!(await isExecutable(file))) continue;
        const version = await versionOf(runtime, agent, file, path);
        if (version) return { binary: file, version };
        if (!mayBeSilent) throw new Failure(`${command}_version_unavailable`);
        silent = true;
      }
      throw new Failure(silent ? `${command}_version_unavailable` : `${command}_not_found`);
    },

    /** Where the runtime keeps its own configuration. */
    async localAgentHome(runtime: string, binary: string, path: string): Promise<string | undefined> {
      return nativeAgent(runtime)?.home?.(computerWith(path), binary);
    },
  };
}
