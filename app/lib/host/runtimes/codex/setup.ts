import { dirname, isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '../../../contracts/failure.js';
import type { Manifest, RuntimeManifest } from '../../../contracts/profile.js';
import type { RuntimeConnectionConfig } from '../../../contracts/runtimes/installation.js';
import { scriptModeVariable } from '../../../contracts/runtimes/runtime-driver.js';
import { agents } from '../../../domain/runtimes/agents.js';
import { withHooks, type NativeSettings } from '../../../domain/runtimes/hook-settings.js';
import { supportsVersion } from '../../../domain/version.js';
import { readPrivate, writePrivate } from '../protocol/private-files.js';
import type { RunAgentCommand } from '../runtime-host.js';
import {
  closeToOthers,
  copyPrivately,
  earlierInstallation,
  installationIdOf,
  instanceOf,
  rootOf,
  type InstallerOptions,
} from '../setup/installation.js';
import {
  assertUnchanged,
  readNativeFile,
  replaceNativeFile,
  restoreNativeFile,
  settingsIn,
} from '../setup/native-files.js';
import { pluginVersion } from '../setup/plugin-version.js';
import { isSocketPath, prepareCodexDaemon } from './daemon.js';
import { hookCommandOf, ownerOf, readToolServer, toolServerArguments } from './tool-server.js';

interface Dependencies {
  run: RunAgentCommand;
  userHome: string;
  /** The release of the plugin that the application brings along. */
  shipped(): string;
}

const { id: packageId, files: pluginFiles } = agents.codex.plugin!;

/** Where an installation keeps its files. */
function placesOf({ directory, managedSpaces }: InstallerOptions, home: string, codexSocket: string) {
  const instanceId = instanceOf('codex', home, codexSocket);
  const root = rootOf(directory, instanceId);
  const shared = managedSpaces && join(dirname(managedSpaces), 'native-plugins', instanceId);
  return {
    instanceId,
    root,
    plugin: join(shared || root, 'plugin'),
    releases: shared && join(shared, 'releases'),
    configFile: join(root, 'connection.json'),
    hooksFile: join(home, 'hooks.json'),
  };
}

/** The newest of what is there. Undefined when the live folder has it. */
async function newestPlugin(live: string, registered: string | undefined, source: string, reuse: boolean) {
  const versionOf = (folder: string) => pluginVersion(folder, packageId, pluginFiles);
  const [desired, active] = [await versionOf(source), await versionOf(live)];
  if (!desired) throw new Failure('plugin_package_invalid');
  const other = registered && registered !== live ? await versionOf(registered) : active;
  if (reuse && active && supportsVersion(active, desired) && supportsVersion(active, other)) return undefined;
  const newest = other && supportsVersion(other, desired) && supportsVersion(other, active);
  const folder = newest ? (registered ?? live) : source;
  return folder === live ? undefined : folder;
}

/** Connects Codex, which has one tool server and one set of hooks a home for all accounts of this desktop. */
export function createCodexSetup({ run, userHome, shipped }: Dependencies) {
  /** All that the installation depends on. To be asked, the daemon has to run, and our files to be closed to others. */
  async function look(options: InstallerOptions) {
    const { binary, node, managedSpaces, reuse = false } = options;
    const { home = join(userHome, '.codex'), pluginSource = shipped() } = options;
    if (![binary, node, home].every(isAbsolute)) throw new Failure('runtime_executable_required');
    const [version] = /\b\d+\.\d+\.\d+\b/.exec((await run(binary, ['--version'], home)).stdout) ?? [];
    if (!version) throw new Failure('runtime_version_unavailable');
    const daemon = await prepareCodexDaemon(binary, home, options.codexSocket, run);
    const codexSocket = options.codexSocket ?? daemon?.socketPath;
    if (!isSocketPath(codexSocket)) throw new Failure('codex_local_instance_required');

    const places = placesOf(options, home, codexSocket);
    const { root, plugin, configFile, hooksFile } = places;
    for (const folder of [root, plugin]) await closeToOthers(folder);
    const toolServer = await readToolServer(run, binary, home);
    const owner = toolServer && (await ownerOf(toolServer, { ...places, managedSpaces, home, codexSocket }));
    return {
      home,
      codexSocket,
      version,
      serverVersion: daemon?.appServerVersion,
      places,
      toolServer,
      owner,
      newerPlugin: await newestPlugin(plugin, owner?.plugin, pluginSource, reuse),
      earlier: await earlierInstallation(root, options),
      hooks: readNativeFile(hooksFile),
      config: await readPrivate(configFile).catch(() => undefined),
    };
  }

  type Findings = Awaited<ReturnType<typeof look>>;

  function planFor({ node, service, space, socket }: InstallerOptions, found: Findings) {
    const { codexSocket, toolServer, owner, earlier } = found;
    const { instanceId, root, plugin, configFile } = found.places;
    const config: RuntimeConnectionConfig = {
      version: 1,
      runtime: 'codex',
      instanceId,
      installationId: installationIdOf(earlier),
      profile: 'default',
      service,
      space,
      socket,
      codexSocket,
      root,
    };
    const hookCommand = hookCommandOf(node, plugin, configFile);
    const former = [earlier?.hookCommand, owner?.hookCommand, hookCommand];
    const current = settingsIn(found.hooks);
    const isOwn = ({ command }: NativeSettings) => former.includes(command as string);
    const hooks = withShortLimits(withHooks(current, hookCommand, isOwn, { SessionEnd: 3 }), hookCommand);
    const args = toolServerArguments(plugin, configFile);
    const registers = toolServer?.command !== node || !isDeepStrictEqual(toolServer.args, args);
    const changes =
      registers || found.newerPlugin !== undefined || !isDeepStrictEqual([hooks, config], [current, found.config]);
    return { config, hookCommand, hooks, args, registers, changes };
  }

  async function carryOut(options: InstallerOptions, found: Findings, plan: ReturnType<typeof planFor>) {
    const { binary, node } = options;
    const { home, version, serverVersion, newerPlugin } = found;
    const { root, plugin, releases, configFile, hooksFile } = found.places;
    const { config, hookCommand } = plan;
    if (newerPlugin) await copyPrivately(newerPlugin, plugin, pluginFiles);
    await writePrivate(configFile, config);

    assertUnchanged(hooksFile, found.hooks);
    if (plan.registers && !isDeepStrictEqual(await readToolServer(run, binary, home), found.toolServer)) {
      throw new Failure('runtime_native_configuration_changed');
    }
    const written = await replaceNativeFile(hooksFile, found.hooks, plan.hooks);
    if (plan.registers) {
      const register = ['mcp', 'add', 'tavirn', '--env', `${scriptModeVariable}=1`, '--', node, ...plan.args];
      try {
        await run(binary, register, home);
      } catch (error) {
        await restoreNativeFile(hooksFile, found.hooks, written);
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
      ...(releases && { pluginReleaseDirectory: releases }),
      hookCommand,
      version,
      serverVersion,
      host: 'cli/desktop',
      enabled: true,
      installed: true,
    };
    await writePrivate(join(root, 'manifest.json'), manifest);
    return manifest;
  }

  return async function installCodex(options: InstallerOptions): Promise<Manifest> {
    const { previous, reuse } = options;
    const found = await look(options);
    const plan = planFor(options, found);
    if (reuse && !plan.changes && previous?.pluginPath === found.places.plugin) return previous;
    return carryOut(options, found, plan);
  };
}

/** An "Interrupt" event may hold our command as well. */
function withShortLimits(settings: NativeSettings & { hooks: Record<string, unknown> }, command: string) {
  const { Interrupt: groups } = settings.hooks;
  if (!Array.isArray(groups)) return settings;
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
