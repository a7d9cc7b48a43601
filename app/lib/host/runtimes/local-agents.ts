import { constants } from 'node:fs';
import { access, readdir, realpath, stat } from 'node:fs/promises';
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path';
import { Failure, systemCode } from '../../contracts/failure.js';
import { agentCommands, localVersion, unknownVersion } from '../../domain/runtimes/local-agents.js';
import { CommandError, type RunCommand } from '../commands.js';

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

interface Candidate {
  file: string;
  /** May lack a version, which for any other candidate is an error. */
  mayBeSilent?: boolean;
}

/** Applications that carry the runtime's executable, and where in their resources. */
const bundles = new Map([
  [
    'codex',
    {
      applications: ['ChatGPT.app', 'Codex.app'],
      resources: ['codex-cli/bin/codex', 'codex-cli/CodexCLI.app/Contents/MacOS/codex', 'codex'],
    },
  ],
  ['opencode', { applications: ['OpenCode.app'], resources: ['opencode-cli'] }],
  ['deepseek-harness', { applications: ['DeepSeek Harness.app'], resources: ['runtime/cli/bin/dsh'] }],
]);

const desktopCopy = /\.app\/Contents\/Resources\/runtime\/cli\/bin\/dsh$/;
const maxOutput = 8192;

/** Finds the agents on this computer. It asks them for their version and configuration, and writes nothing. */
export function createLocalAgents({ run, platform, home, environment }: Dependencies) {
  const ask = (binary: string, args: string[], path: string, timeout: number) =>
    run(binary, args, { env: { ...environment, PATH: path }, timeout, maxOutput });

  async function claudeDesktopCopies(): Promise<Candidate[]> {
    const folder = join(home, '.claude', 'remote', 'ccd-cli');
    const entries = await readdir(folder).catch(() => []);
    const versions = entries.filter((name) => /^\d+\.\d+\.\d+$/.test(name));
    versions.sort((a, b) => b.localeCompare(a, 'en', { numeric: true }));
    return versions.flatMap((version) => [{ file: join(folder, version) }, { file: join(folder, version, 'claude') }]);
  }

  function bundledCopies(runtime: string, folders: readonly string[]): Candidate[] {
    const { applications = [], resources = [] } = bundles.get(runtime) ?? {};
    return folders.flatMap((folder) =>
      applications.flatMap((application) =>
        resources.map((resource) => ({
          file: join(folder, application, 'Contents/Resources', resource),
          mayBeSilent: runtime === 'codex',
        })),
      ),
    );
  }

  async function candidates(runtime: string, path: string, options: DetectOptions): Promise<Candidate[]> {
    const { source = 'any' } = options;
    const isMac = platform === 'darwin';
    const folders = options.applicationDirectories ?? (isMac ? ['/Applications', join(home, 'Applications')] : []);
    const desktop = source === 'cli' ? [] : bundledCopies(runtime, folders);
    if (source !== 'cli' && runtime === 'claude-code' && isMac) desktop.push(...(await claudeDesktopCopies()));
    const searched = source === 'desktop' ? [] : path.split(delimiter).filter(isAbsolute);
    const terminal = searched.map((folder) => ({ file: join(folder, agentCommands.get(runtime)!) }));
    return runtime === 'deepseek-harness' ? [...terminal, ...desktop] : [...desktop, ...terminal];
  }

  async function versionOf(runtime: string, binary: string, path: string): Promise<string> {
    try {
      return localVersion(runtime, (await ask(binary, ['--version'], path, 5000)).stdout);
    } catch (error) {
      const stopped = error instanceof CommandError && (error.timedOut || error.tooLong);
      if (runtime !== 'hermes' || !stopped) return '';
      // It may look for updates before it prints anything. One that knows its profile works all the same.
      return localAgentHome(runtime, binary, path).then(
        () => unknownVersion,
        () => '',
      );
    }
  }

  async function detectLocalAgent(
    runtime: string,
    path: string,
    binary?: string,
    options: DetectOptions = {},
  ): Promise<LocalAgent> {
    const command = agentCommands.get(runtime);
    if (!command) throw new Failure('invalid_runtime_action');
    let silent = false;
    for (const { file, mayBeSilent } of binary
      ? [{ file: binary } as Candidate]
      : await candidates(runtime, path, options)) {
      if (!isAbsolute(file)) throw new Failure('runtime_executable_required');
      if (!(await isExecutable(file))) continue;
      if (runtime === 'deepseek-harness' && options.source === 'cli') {
        if (desktopCopy.test(await realpath(file).catch(() => file))) continue;
      }
      const version = await versionOf(runtime, file, path);
      if (version) return { binary: file, version };
      if (!mayBeSilent) throw new Failure(`${command}_version_unavailable`);
      silent = true;
    }
    throw new Failure(silent ? `${command}_version_unavailable` : `${command}_not_found`);
  }

  /** The folder of Hermes's active profile, as its own commands see it. */
  async function hermesHome(binary: string, path: string): Promise<string> {
    try {
      const file = (await ask(binary, ['config', 'path'], path, 15_000)).stdout.trim();
      if (/[\r\n]/.test(file) || !isAbsolute(file) || basename(file) !== 'config.yaml') throw new Error('no profile');
      return await realpath(dirname(file));
    } catch (cause) {
      throw new Failure('hermes_profile_detection_failed', { cause });
    }
  }

  /** Where the runtime keeps its own configuration. */
  async function localAgentHome(runtime: string, binary: string, path: string): Promise<string | undefined> {
    const { CODEX_HOME, DSH_HOME, OPENCODE_CONFIG_DIR, XDG_CONFIG_HOME } = environment;
    switch (runtime) {
      case 'codex':
        return CODEX_HOME || join(home, '.codex');
      case 'deepseek-harness':
        return DSH_HOME || join(home, '.dsh');
      case 'opencode':
        return OPENCODE_CONFIG_DIR || join(XDG_CONFIG_HOME || join(home, '.config'), 'opencode');
      case 'hermes':
        return hermesHome(binary, path);
    }
  }

  return { detectLocalAgent, localAgentHome };
}

export async function isExecutable(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    return (await stat(file)).isFile();
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'].includes(systemCode(error) ?? '')) return false;
    throw error;
  }
}
