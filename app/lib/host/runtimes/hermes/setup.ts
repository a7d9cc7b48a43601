import { lstat, mkdir, mkdtemp, realpath, rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import type { RuntimeConnectionConfig } from '../../../contracts/runtimes/installation.js';
import { agents } from '../../../domain/runtimes/agents.js';
import { supportsVersion } from '../../../domain/version.js';
import { publishFolder, unlessMissing } from '../../files.js';
import { readConfig } from '../protocol/connection.js';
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
} from '../setup/installation.js';
import { pluginVersion } from '../setup/plugin-version.js';
import { enablePlugin } from './commands.js';

interface Dependencies {
  run: RunAgentCommand;
  /** The release that the application brings along. */
  shipped(): string;
}

const { id: packageId, name: packageName, files: pluginFiles } = agents.hermes.plugin!;
/** Hermes may install what a plugin needs before it enables it. */
const activationLimit = 300_000;

const conflict = () => new Failure('runtime_plugin_name_conflict');
const exists = async (path: string) => (await unlessMissing(lstat(path))) !== null;

/** Connects one profile of Hermes. Its plugin folder belongs to the account that connected it last. */
export const createHermesSetup = ({ run, shipped }: Dependencies) =>
  async function installHermes(options: InstallerOptions): Promise<Manifest> {
    const { directory, managedSpaces, service, space, socket, binary, previous, reuse = false } = options;
    const { pluginSource = shipped() } = options;
    if (!isAbsolute(binary) || !isAbsolute(options.home ?? '')) throw new Failure('runtime_executable_required');
    const home = await realpath(options.home!);
    const profile = options.profile || (basename(dirname(home)) === 'profiles' ? basename(home) : 'default');
    if (!/^[\w.-]{1,100}$/.test(profile)) throw new Failure('hermes_profile_invalid');
    const version = await options.runVersion(binary);
    if (!version) throw new Failure('runtime_version_unavailable');

    const instanceId = instanceOf('hermes', home, profile);
    const root = rootOf(directory, instanceId);
    const configFile = join(root, 'connection.json');
    const pluginPath = join(home, 'plugins', 'tavirn-origin');
    const pluginConfig = join(pluginPath, 'connection.json');
    const shared = managedSpaces && join(dirname(managedSpaces), 'native-plugins', instanceId, 'releases');

    await closeToOthers(root);
    if (await pluginVersion(pluginPath, packageId, pluginFiles)) await closeToOthers(pluginPath);
    const saved = await savedConfig();
    const isOwn = saved?.root === root;
    const replaced = saved && !isOwn ? await otherAccount(saved) : undefined;
    const registered = saved ? await pluginVersion(pluginPath, packageId, pluginFiles) : '';
    const offered = await pluginVersion(pluginSource, packageId, pluginFiles);
    if (!offered) throw new Failure('plugin_package_invalid');
    const keeps =
      registered !== '' && supportsVersion(registered, offered) && (reuse || replaced || registered !== offered);
    const complete = isOwn && saved.installationId === previous?.installationId;
    if (keeps && complete && (!shared || previous.pluginReleaseDirectory)) return previous;

    const earlier = (await earlierInstallation(root, options)) ?? (isOwn ? saved : undefined);
    const config: RuntimeConnectionConfig = {
      version: 1,
      runtime: 'hermes',
      home,
      profile,
      instanceId,
      installationId: installationIdOf(earlier),
      service,
      space,
      socket,
      root,
    };
    await writePrivate(configFile, config);
    if (saved) {
      if (!keeps) await copyPrivately(pluginSource, pluginPath, pluginFiles);
      if (!(await holds(saved))) throw new Failure('runtime_native_configuration_changed');
      await writePrivate(pluginConfig, config);
    } else await placePlugin(pluginSource, pluginPath, config);

    try {
      await run(binary, enablePlugin(profile), home, activationLimit);
    } catch (cause) {
      if (replaced && (await holds(config))) await writePrivate(pluginConfig, replaced);
      throw new Failure('hermes_plugin_activation_required', { cause });
    }
    const manifest = {
      ...config,
      binary,
      configFile,
      pluginPath,
      ...(shared && { pluginReleaseDirectory: shared }),
      version,
      host: 'cli/gateway',
      enabled: true,
      installed: true,
    };
    await writePrivate(join(root, 'manifest.json'), manifest);
    return manifest;

    async function holds(expected: RuntimeConnectionConfig): Promise<boolean> {
      return isDeepStrictEqual(await readPrivate(pluginConfig).catch(() => null), expected);
    }

    /** Null when there is no plugin of this name. One that isn't ours for this profile is left alone. */
    async function savedConfig(): Promise<RuntimeConnectionConfig | null> {
      const entry = await unlessMissing(lstat(pluginPath));
      if (!entry) return null;
      const found = entry.isDirectory() ? await readConfig(pluginConfig).catch(() => null) : null;
      const expected = { runtime: 'hermes', instanceId, home, profile };
      if (!found || !isDeepStrictEqual({ ...found, ...expected }, found)) throw conflict();
      return found;
    }

    /** What another account of this desktop had set up; undefined when that account is gone. */
    async function otherAccount(found: RuntimeConnectionConfig): Promise<RuntimeConnectionConfig | undefined> {
      const { name } = await readPrivate(join(pluginPath, 'package.json')).catch(() => ({}));
      if (name !== packageName) throw conflict();
      const managed = isManagedRoot(managedSpaces, found.root, instanceId);
      if (managed && !(await exists(join(found.root, 'connection.json')))) return undefined;
      const other = await managedRuntimeConfig(managedSpaces, found.root, root, 'hermes', instanceId);
      if (!isDeepStrictEqual(other, found)) throw conflict();
      return found;
    }
  };

/** In one step: without its configuration the folder would look like a stranger's to the next set-up. */
async function placePlugin(source: string, pluginPath: string, config: RuntimeConnectionConfig): Promise<void> {
  await mkdir(dirname(pluginPath), { recursive: true, mode: 0o700 });
  const staging = await mkdtemp(join(dirname(pluginPath), '.tavirn-origin-'));
  try {
    await copyPrivately(source, staging, pluginFiles);
    await writePrivate(join(staging, 'connection.json'), config);
    await publishFolder(staging, pluginPath);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}
