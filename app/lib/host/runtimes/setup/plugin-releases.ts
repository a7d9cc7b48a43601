import { cp, lstat, mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Failure, systemCode } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import { sha256 } from '../../../domain/facts.js';
import { agentFacts } from '../../../domain/runtimes/agents.js';
import {
  isCompatible,
  isPackage,
  type PackageMetadata,
  type PluginPackage,
} from '../../../domain/runtimes/plugin-packages.js';
import { isNewer, isVersion } from '../../../domain/version.js';
import { publishFolder, syncFolder, syncTree, unlessMissing } from '../../files.js';
import { readRegularFile } from '../../openclaw/setup/plugin-plan.js';
import { readPrivate } from '../protocol/private-files.js';
import { copyPrivately } from './installation.js';
import { pluginFolder } from './plugin-version.js';

/** The version of a release and the SHA-256 of each of its files, all of them verified. */
interface ReleasePlan {
  version: string;
  artifacts: Record<string, string>;
}

interface Dependencies {
  /** Where the releases that the application brings along lie, each in the folder of its id. */
  shipped(): string;
}

const largestFile = 16_777_216;

/** What an installation adds to its plugin, and what a copy makes anew. */
const notCarriedOver = ['connection.json', '__pycache__', 'update-plan.json'];

async function readJSON(folder: string, name: string): Promise<any> {
  const content = await readRegularFile(join(folder, name), largestFile);
  try {
    return JSON.parse(content.toString('utf8'));
  } catch (cause) {
    throw new Failure('plugin_package_invalid', { cause });
  }
}

const owns = (config: Record<string, unknown> | null, manifest: Manifest): boolean =>
  (['instanceId', 'installationId', 'root', 'space', 'service'] as const).every(
    (name) => manifest[name] && config?.[name] === manifest[name],
  );

const isMissing = (error: unknown) => systemCode(error) === 'ENOENT';

/** Where verified releases are kept, by version. */
const folderOf = ({ pluginReleaseDirectory, root = '' }: Manifest) =>
  pluginReleaseDirectory ?? join(root, 'plugin-releases');

/** The plugins inside native runtimes, as they lie on disk. */
export function createPluginReleases({ shipped }: Dependencies) {
  function requirePackage({ runtime }: Manifest): PluginPackage {
    const found = agentFacts(runtime)?.plugin;
    if (!found) throw new Failure('runtime_instance_unavailable');
    return found;
  }

  const shippedFolder = ({ id }: PluginPackage) => join(shipped(), id);

  async function readMetadata(folder: string, of: PluginPackage): Promise<PackageMetadata> {
    const metadata: unknown = await readJSON(folder, 'package.json');
    if (!isPackage(metadata, of)) throw new Failure('plugin_package_invalid');
    return metadata;
  }

  const shippedMetadata = (of: PluginPackage) => readMetadata(shippedFolder(of), of);

  async function readPlan(folder: string, of: PluginPackage, desktopVersion: string): Promise<ReleasePlan> {
    const metadata = await readMetadata(folder, of);
    if (!isCompatible(metadata, await shippedMetadata(of), desktopVersion)) {
      throw new Failure('plugin_host_update_required');
    }
    const plan = await readJSON(folder, 'update-plan.json');
    const artifacts = plan?.artifacts ?? {};
    const complete = Object.keys(artifacts).sort().join() === [...of.files].sort().join();
    if (plan?.packageName !== metadata.name || plan.version !== metadata.version || !complete) {
      throw new Failure('plugin_package_invalid');
    }
    for (const name of of.files) {
      const content = await readRegularFile(join(folder, name), largestFile);
      if (sha256(content) !== artifacts[name]) throw new Failure('plugin_integrity_mismatch');
    }
    return { version: metadata.version, artifacts };
  }

  /** '' when the plugin has none. */
  async function installedVersion(manifest: Manifest): Promise<string> {
    const of = agentFacts(manifest.runtime)?.plugin;
    if (!of) return '';
    const folder = pluginFolder(manifest);
    const metadata = await unlessMissing(readJSON(folder, 'package.json'));
    if (metadata) return metadata.name === of.name && isVersion(metadata.version) ? metadata.version : '';
    // Some of the first releases had no package file.
    const description = await unlessMissing(readRegularFile(join(folder, 'plugin.yaml'), largestFile));
    const version = /^version:\s*["']?([^\s"']+)/m.exec(description?.toString('utf8') ?? '')?.[1];
    return isVersion(version) ? version : '';
  }

  /** Keeps a downloaded release under its version. Gives its folder. */
  async function keep(manifest: Manifest, source: string, desktopVersion: string): Promise<string> {
    const of = requirePackage(manifest);
    const { version, artifacts } = await readPlan(source, of, desktopVersion);
    const folder = join(folderOf(manifest), version);
    try {
      await publishFolder(source, folder);
    } catch (error) {
      if (!['EEXIST', 'ENOTEMPTY'].includes(systemCode(error) ?? '')) throw error;
      await rm(source, { recursive: true, force: true });
      const kept = await readPlan(folder, of, desktopVersion).catch(() => undefined);
      const same = of.files.every((name) => kept?.artifacts[name] === artifacts[name]);
      if (!same) throw new Failure('plugin_integrity_mismatch');
    }
    return folder;
  }

  /** Puts a verified release in the place of the live plugin, with everything that the installation had added to it. */
  async function apply(
    manifest: Manifest,
    release: string,
    desktopVersion: string,
    assertCurrent: () => void,
  ): Promise<Manifest> {
    const of = requirePackage(manifest);
    const live = pluginFolder(manifest);
    const { version } = await readPlan(release, of, desktopVersion);
    const namesOwner = agentFacts(manifest.runtime)?.pluginNamesOwner;
    const configurations = [manifest.configFile ?? '', ...(namesOwner ? [join(live, 'connection.json')] : [])];
    for (const file of configurations) {
      if (!owns(await readPrivate(file).catch(() => null), manifest)) throw new Failure('runtime_plugin_name_conflict');
    }
    if (!(await lstat(live).catch(() => null))?.isDirectory()) throw new Failure('runtime_plugin_name_conflict');
    const installed = await installedVersion(manifest);
    if (!installed || !isNewer(version, installed)) throw new Failure('plugin_update_changed');

    const staging = await mkdtemp(join(dirname(live), '.tavirn-update-'));
    const renewed = join(staging, 'new');
    const original = join(staging, 'original');
    let stranded = false;
    try {
      await mkdir(renewed, { mode: 0o700 });
      await copyPrivately(release, renewed, of.files);
      const replaced = new Set([...of.files, ...notCarriedOver]);
      const kept = (await readdir(live)).filter((name) => !replaced.has(name));
      for (const name of namesOwner ? [...kept, 'connection.json'] : kept) {
        await cp(join(live, name), join(renewed, name), { recursive: true, verbatimSymlinks: true });
      }
      await syncTree(renewed);
      assertCurrent();
      await rename(live, original);
      try {
        await rename(renewed, live);
      } catch (error) {
        stranded = true;
        await rename(original, live);
        stranded = false;
        throw error;
      }
      await syncFolder(dirname(live));
    } finally {
      if (!stranded) await rm(staging, { recursive: true, force: true });
    }
    return { ...manifest, pluginVersion: version };
  }

  /** The release from which a repair copies the plugin: the newest that the installation has had. */
  async function repairSource(manifest: Manifest, desktopVersion: string): Promise<string | undefined> {
    const of = agentFacts(manifest.runtime)?.plugin;
    if (!of) return undefined;
    const own = shippedFolder(of);
    const floor = (await shippedMetadata(of)).version;
    // A plugin that can't say its version is no reason not to repair it.
    const live = await ownedVersion(manifest).catch(() => '');
    const [current] = [manifest.pluginVersion, live]
      .filter((version): version is string => isVersion(version) && isNewer(version, floor))
      .sort((a, b) => (isNewer(a, b) ? -1 : 1));
    if (!current) return own;

    const shared = join(folderOf(manifest), current);
    const folder = (await unlessMissing(lstat(shared)))
      ? shared
      : join(manifest.root ?? '', 'plugin-releases', current);
    let plan: ReleasePlan;
    try {
      plan = await readPlan(folder, of, desktopVersion);
    } catch (error) {
      if (manifest.pluginReleaseDirectory && isMissing(error)) return own;
      throw error;
    }
    if (plan.version !== current) throw new Failure('plugin_package_invalid');
    return folder;
  }

  /** '' when the plugin's folder is another installation's. */
  async function ownedVersion(manifest: Manifest): Promise<string> {
    if (agentFacts(manifest.runtime)?.pluginNamesOwner) {
      const config = await readPrivate(join(pluginFolder(manifest), 'connection.json')).catch(() => null);
      if (config?.installationId !== manifest.installationId) return '';
    }
    return installedVersion(manifest);
  }

  /**
   * Brings a copy of the release that the application has up to date. Most of its code is the application's own, so
   * nobody numbers it anew for each change.
   */
  async function renew(manifest: Manifest): Promise<void> {
    const of = agentFacts(manifest.runtime)?.plugin;
    if (!of || (await ownedVersion(manifest)) !== (await shippedMetadata(of)).version) return;
    const [own, live] = [shippedFolder(of), pluginFolder(manifest)];
    for (const name of of.files) {
      const read = (folder: string) => unlessMissing(readRegularFile(join(folder, name), largestFile));
      const [current, present] = [await read(own), await read(live)];
      if (current && !present?.equals(current)) await copyPrivately(own, live, [name]);
    }
  }

  return { installedVersion, shippedFolder, shippedMetadata, folderOf, readPlan, keep, apply, repairSource, renew };
}

export type PluginReleases = ReturnType<typeof createPluginReleases>;
