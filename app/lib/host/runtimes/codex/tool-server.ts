import { existsSync } from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import { scriptModeVariable } from '../../../contracts/runtimes/runtime-driver.js';
import { commandLine } from '../../../domain/runtimes/hook-settings.js';
import { CommandError } from '../../commands.js';
import { readPrivate } from '../protocol/private-files.js';
import type { RunAgentCommand } from '../runtime-host.js';
import { isManagedRoot, managedRuntimeConfig } from '../setup/installation.js';

/** A tool server as Codex has it. */
export interface ToolServer {
  type?: string;
  command?: string;
  args?: string[];
  env?: Record<string, string> | null;
}

/** The installation that wants to have the tool server. */
interface Claimant {
  managedSpaces?: string;
  instanceId: string;
  root: string;
  plugin: string;
  home: string;
  codexSocket: string;
}

const wordsOf = (plugin: string, command: string, configFile: string) => [
  join(plugin, 'cli'),
  command,
  '--config',
  configFile,
];

export const toolServerArguments = (plugin: string, configFile: string) => wordsOf(plugin, 'mcp', configFile);

export const hookCommandOf = (node: string, plugin: string, configFile: string) =>
  commandLine([node, ...wordsOf(plugin, 'hook', configFile)]);

/** Undefined when none is registered. */
export async function readToolServer(
  run: RunAgentCommand,
  binary: string,
  home: string,
): Promise<ToolServer | undefined> {
  try {
    const { stdout } = await run(binary, ['mcp', 'get', 'tavirn', '--json'], home);
    const answer = JSON.parse(stdout) as ToolServer & { transport?: ToolServer };
    return answer.transport ?? answer;
  } catch (error) {
    const text = (error instanceof CommandError && error.stderr) || codeOf(error);
    if (/no MCP server.*tavirn.*found|MCP server.*tavirn.*not found/is.test(text)) return undefined;
    throw new Failure('codex_mcp_check_failed', { cause: error });
  }
}

/** Tells what goes with a registered tool server. Fails unless it is of this desktop, and nobody else's. */
export async function ownerOf(
  server: ToolServer,
  claimant: Claimant,
): Promise<{ plugin: string; hookCommand: string }> {
  const conflict = () => new Failure('runtime_mcp_name_conflict');
  const { type = 'stdio', command = '', args = [], env } = server;
  const [cli = '', , , configFile = ''] = args;
  const plugin = dirname(cli);
  const root = dirname(configFile);
  const ours =
    type === 'stdio' &&
    env?.[scriptModeVariable] === '1' &&
    configFile === join(root, 'connection.json') &&
    [claimant.plugin, join(root, 'plugin')].includes(plugin) &&
    isDeepStrictEqual(args, toolServerArguments(plugin, configFile));
  if (!ours) throw conflict();
  const owner = { plugin, hookCommand: hookCommandOf(command, plugin, configFile) };
  // Nobody else uses the files of this folder, whatever executable they name.
  if (root === claimant.root) return owner;

  const { managedSpaces, instanceId, home, codexSocket } = claimant;
  // An account whose folder was deleted wants it back no more.
  if (isManagedRoot(managedSpaces, root, instanceId) && !existsSync(configFile)) return owner;
  const config = await managedRuntimeConfig(managedSpaces, root, claimant.root, 'codex', instanceId);
  const manifest = await readPrivate<Manifest>(join(root, 'manifest.json')).catch(() => undefined);
  const agrees =
    config?.codexSocket === codexSocket &&
    manifest?.home === home &&
    manifest.instanceId === instanceId &&
    manifest.installationId === config.installationId &&
    manifest.configFile === configFile &&
    isAbsolute(manifest.node ?? '') &&
    manifest.node === command &&
    (manifest.pluginPath ?? join(root, 'plugin')) === plugin &&
    manifest.hookCommand === owner.hookCommand;
  if (!agrees) throw conflict();
  return owner;
}
