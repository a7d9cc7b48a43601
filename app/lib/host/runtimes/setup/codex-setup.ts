/*
 * Installs the plugin for Codex: it copies the plugin files, writes the account's configuration,
 * merges hooks into Codex's `hooks.json` and registers a tool server through Codex's own command
 * line. Hooks and tool server exist once a home, so `ownerOf` first proves that a server already
 * registered belongs to this desktop. The existing state is read before anything is replaced and
 * compared again just before the change, so that edits made meanwhile aren't lost. The manifest is
 * written last, when everything it describes is in place.
 */
import { existsSync } from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Manifest, RuntimeManifest } from '../../../contracts/profile.js';
import type { RuntimeConnectionConfig } from '../../../contracts/runtimes/installation.js';
import { scriptModeVariable } from '../../../contracts/runtimes/runtime-driver.js';
import { commandLine, withHooks, type NativeSettings } from '../../../domain/runtimes/hook-settings.js';
import { supportsVersion } from '../../../domain/version.js';
import { CommandError } from '../../commands.js';
import { isSocketPath, prepareCodexDaemon } from '../codex-daemon.js';
import { readPrivate, writePrivate } from '../protocol/private-files.js';
import type { RunAgentCommand } from '../runtime-host.js';
import {
  closeToOthers,
  copyPrivately,
  earlierInstallation,
  installationIdOf,
  instanceOf,
  isManagedRoot,
  managedRuntimeConfig,
  rootOf,
  type InstallerOptions,
} from './installation.js';
import { assertUnchanged, readNativeFile, replaceNativeFile, restoreNativeFile, settingsIn } from './native-files.js';
import { pluginVersion } from './plugin-version.js';

interface Dependencies {
  run: RunAgentCommand;
  userHome: string;
  /** The release of the plugin that the application brings along. */
  shipped(): string;
}

/** A tool server as Codex has it. */
interface Registration {
  type?: string;
  command?: string;
  args?: string[];
  env?: Record<string, string> | null;
}

/** Whom the registered tool server belongs to. */
interface Registered {
  plugin: string;
  hookCommand: string;
}

const packageId = 'local-runtime-origin';
const pluginFiles = ['binding', 'cli', 'codex-observer', 'package.json'];

/** Connects Codex, which has one tool server and one set of hooks a home for all accounts of this desktop. */
export function createCodexSetup({ run, userHome, shipped }: Dependencies) {
  const conflict = () => new Failure('runtime_mcp_name_conflict');
  // The positions matter: `ownerOf` takes the plugin's folder from the first word and the
  // configuration file from the fourth, then rebuilds the words with this function to compare
  // them.
  const wordsFor = (plugin: string, command: string, configFile: string) => [
    join(plugin, 'cli'),
    command,
    '--config',
    configFile,
  ];
  const hookFor = (node: string, plugin: string, configFile: string) =>
    commandLine([node, ...wordsFor(plugin, 'hook', configFile)]);

  async function registration(binary: string, home: string): Promise<Registration | undefined> {
    try {
      const { stdout } = await run(binary, ['mcp', 'get', 'tavirn', '--json'], home);
      const answer = JSON.parse(stdout) as Registration & { transport?: Registration };
      // The server's fields may stand under `transport` or directly in the answer.
      return answer.transport ?? answer;
    } catch (error) {
      const text = (error instanceof CommandError && error.stderr) || codeOf(error);
      // Only a clear "not found" means that the name is free. Any other failure, even an answer
      // that isn't JSON, must stop the setup, or it could replace a server that merely couldn't be
      // read.
      if (/no MCP server.*tavirn.*found|MCP server.*tavirn.*not found/is.test(text)) return undefined;
      throw new Failure('codex_mcp_check_failed', { cause: error });
    }
  }

  /** Fails unless what is registered is of this desktop, and nobody else's. */
  async function ownerOf(found: Registration, options: InstallerOptions, expected: Expected): Promise<Registered> {
    const { type = 'stdio', command = '', args = [], env } = found;
    const [cli = '', , , configFile = ''] = args;
    const plugin = dirname(cli);
    const root = dirname(configFile);
    // For example, the words /r/plugin/cli, mcp, --config, /r/connection.json give the plugin
    // /r/plugin and the root /r. An extra word, another file name or a plugin folder that is
    // neither the expected one nor inside that root makes it a conflict.
    const ours =
      type === 'stdio' &&
      env?.[scriptModeVariable] === '1' &&
      configFile === join(root, 'connection.json') &&
      [expected.plugin, join(root, 'plugin')].includes(plugin) &&
      isDeepStrictEqual(args, wordsFor(plugin, 'mcp', configFile));
    if (!ours) throw conflict();
    // Built with the registered executable, which may be an older one than today's `node`, so that
    // it equals the hook written back then.
    const hookCommand = hookFor(command, plugin, configFile);
    // Nobody else uses the files of this folder, whatever executable they name.
    if (root === expected.root) return { plugin, hookCommand };

    const { instanceId, home, socket } = expected;
    // An account whose folder was deleted wants it back no more.
    if (isManagedRoot(options.managedSpaces, root, instanceId) && !existsSync(configFile))
      return { plugin, hookCommand };
    const config = await managedRuntimeConfig(options.managedSpaces, root, expected.root, 'codex', instanceId);
    const manifest = await readPrivate<Manifest>(join(root, 'manifest.json')).catch(() => undefined);
    // The server points to another account's folder. Taking it over is allowed only if that
    // account's configuration and manifest both describe this same Codex, and the manifest names
    // exactly the executable, plugin and hook that are registered.
    const agrees =
      config?.codexSocket === socket &&
      manifest?.home === home &&
      manifest.instanceId === instanceId &&
      manifest.installationId === config.installationId &&
      manifest.configFile === configFile &&
      isAbsolute(manifest.node ?? '') &&
      manifest.node === command &&
      (manifest.pluginPath ?? join(root, 'plugin')) === plugin &&
      manifest.hookCommand === hookCommand;
    if (!agrees) throw conflict();
    return { plugin, hookCommand };
  }

  /** The newest of what is there. Undefined when the live folder has it. */
  async function newestPlugin(live: string, registered: string | undefined, source: string, reuse: boolean) {
    const versionOf = (folder: string) => pluginVersion(folder, packageId, pluginFiles);
    const [desired, active] = [await versionOf(source), await versionOf(live)];
    // The source must be a complete package even if the live folder would turn out to be good
    // enough.
    if (!desired) throw new Failure('plugin_package_invalid');
    // Without a second folder, `other` is simply the live version, and the comparisons below come
    // down to live against shipped.
    const other = registered && registered !== live ? await versionOf(registered) : active;
    if (reuse && active && supportsVersion(active, desired) && supportsVersion(active, other)) return undefined;
    // `registered` may hold a newer plugin than the one this application ships, for instance after
    // another account's setup. Copying the shipped one then would set all accounts back.
    const newest = other && supportsVersion(other, desired) && supportsVersion(other, active);
    const folder = newest ? (registered ?? live) : source;
    return folder === live ? undefined : folder;
  }

  return async function installCodex(options: InstallerOptions): Promise<Manifest> {
    const { directory, managedSpaces, service, space, socket, binary, node, reuse = false } = options;
    const { home = join(userHome, '.codex'), pluginSource = shipped() } = options;
    if (![binary, node, home].every(isAbsolute)) throw new Failure('runtime_executable_required');
    // Takes the first three numbers joined by dots: "codex-cli 1.2.3-beta" gives "1.2.3". Output
    // without such a group ends the setup.
    const [version] = /\b\d+\.\d+\.\d+\b/.exec((await run(binary, ['--version'], home)).stdout) ?? [];
    if (!version) throw new Failure('runtime_version_unavailable');
    const daemon = await prepareCodexDaemon(binary, home, options.codexSocket, run);
    // A socket given by the caller wins over the daemon's. One of them must be valid, since the
    // instance id is built from it.
    const codexSocket = options.codexSocket ?? daemon?.socketPath;
    if (!isSocketPath(codexSocket)) throw new Failure('codex_local_instance_required');

    // Home and socket together make the instance: the same home with another socket gets its own
    // root.
    const instanceId = instanceOf('codex', home, codexSocket);
    const root = rootOf(directory, instanceId);
    // With `managedSpaces` at /data/spaces the plugin lives in
    // /data/native-plugins/<instance>/plugin, outside any account's folder, so it outlasts the
    // account that installed it. Without it the plugin stays in this account's root.
    const shared = managedSpaces && join(dirname(managedSpaces), 'native-plugins', instanceId);
    const plugin = join(shared || root, 'plugin');
    const configFile = join(root, 'connection.json');
    const hooksFile = join(home, 'hooks.json');
    const hookCommand = hookFor(node, plugin, configFile);
    const args = wordsFor(plugin, 'mcp', configFile);

    for (const folder of [root, plugin]) await closeToOthers(folder);
    const found = await registration(binary, home);
    const expected = { root, plugin, instanceId, home, socket: codexSocket };
    // A foreign server throws here, before plugin, configuration or hooks are written.
    const registered = found && (await ownerOf(found, options, expected));
    // With nothing registered, `found?.command` is undefined and differs from `node`, so a first
    // installation registers too.
    const replaces = found?.command !== node || !isDeepStrictEqual(found.args, args);
    const source = await newestPlugin(plugin, registered?.plugin, pluginSource, reuse);

    const previous = await earlierInstallation(root, options);
    // This snapshot is what the merge starts from, what is checked before writing, and what is put
    // back if the registration fails.
    const before = readNativeFile(hooksFile);
    const current = settingsIn(before);
    // The hook changes whenever the node path, the plugin folder or the account changes. The
    // earlier commands are listed so that their entries are recognised as this desktop's and don't
    // remain beside the new one.
    const former = [previous?.hookCommand, registered?.hookCommand, hookCommand];
    const merged = withShortLimits(
      withHooks(current, hookCommand, ({ command }) => former.includes(command as string), { SessionEnd: 3 }),
      hookCommand,
    );
    const config: RuntimeConnectionConfig = {
      version: 1,
      runtime: 'codex',
      instanceId,
      installationId: installationIdOf(previous),
      profile: 'default',
      service,
      space,
      socket,
      codexSocket,
      root,
    };
    // An unreadable configuration becomes undefined, which never equals the new one, so it is
    // written again.
    const saved = await readPrivate(configFile).catch(() => undefined);
    // Nothing to copy, nothing to register, and both hooks and configuration already as they would
    // be written. With `reuse` the previous manifest is then returned and no file is touched.
    const settled = !source && !replaces && isDeepStrictEqual([merged, config], [current, saved]);
    if (reuse && settled && options.previous?.pluginPath === plugin) return options.previous;

    // Files and configuration come before hooks and tool server, because those two name them and
    // Codex may start them as soon as they are there.
    if (source) await copyPrivately(source, plugin, pluginFiles);
    await writePrivate(configFile, config);

    assertUnchanged(hooksFile, before);
    // Asks Codex again, since registering would overwrite whatever was added or changed under this
    // name since the first look. It still comes before the hooks are replaced.
    if (replaces && !isDeepStrictEqual(await registration(binary, home), found)) {
      throw new Failure('runtime_native_configuration_changed');
    }
    const written = await replaceNativeFile(hooksFile, before, merged);
    if (replaces) {
      const register = ['mcp', 'add', 'tavirn', '--env', `${scriptModeVariable}=1`, '--', node, ...args];
      try {
        await run(binary, register, home);
      } catch (error) {
        // Hooks and tool server should change together, so a failed registration takes the hooks
        // back. The copied plugin and the configuration stay.
        await restoreNativeFile(hooksFile, before, written);
        throw error;
      }
    }
    const manifest: RuntimeManifest = {
      ...config,
      home,
      binary,
      node,
      configFile,
      pluginPath: plugin,
      ...(shared && { pluginReleaseDirectory: join(shared, 'releases') }),
      hookCommand,
      version,
      serverVersion: daemon?.appServerVersion,
      host: 'cli/desktop',
      enabled: true,
      installed: true,
    };
    // `ownerOf` compares a registered server with this file when another account is set up, so it
    // must only describe a registration that succeeded.
    await writePrivate(join(root, 'manifest.json'), manifest);
    return manifest;
  };
}

/**
 * What this installation would use itself, as the measure for a server that is already registered.
 */
interface Expected {
  root: string;
  plugin: string;
  instanceId: string;
  home: string;
  socket: string;
}

/** An "Interrupt" event may hold our command as well. */
function withShortLimits(settings: NativeSettings & { hooks: Record<string, unknown> }, command: string) {
  const { Interrupt: groups } = settings.hooks;
  if (!Array.isArray(groups)) return settings;
  // Only our own hook gets the limit: of the commands [ours, other] the first ends with `timeout:
  // 3`, the second stays as it is. Groups of an unknown form pass through. Copies are made rather
  // than edits in place, because `merged` is later compared with `current` to see whether anything
  // changed.
  const shortened = groups.map((group: any) =>
    Array.isArray(group?.hooks)
      ? {
          ...group,
          hooks: group.hooks.map((hook: any) => (hook?.command === command ? { ...hook, timeout: 3 } : hook)),
        }
      : group,
  );
  return { ...settings, hooks: { ...settings.hooks, Interrupt: shortened } };
}
