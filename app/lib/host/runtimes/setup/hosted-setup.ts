/*
 * Installs the plugin for runtimes that load it themselves, by putting a small loader module into
 * their plugin folder. The loader imports the copied script from the account's root and hands it
 * the path of that installation's configuration. `wiring` computes the loader's path and text for
 * both `install` and `isWired`, so the check is a plain comparison with what would be written
 * today. Installing goes from checks to private files, then to the loader and at last to the
 * manifest.
 */
import { mkdir, readFile, realpath, stat, writeFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openCodeVersions } from '../../../../integrations/hosted-runtimes/opencode-session.js';
import { Failure } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import type { RuntimeConnectionConfig } from '../../../contracts/runtimes/installation.js';
import { quoted } from '../../../domain/runtimes/hook-settings.js';
import { atomicFile, readIfPresent, unlessMissing } from '../../files.js';
import { readConfig } from '../protocol/connection.js';
import { writePrivate } from '../protocol/private-files.js';
import { birthOf } from '../protocol/processes.js';
import {
  closeToOthers,
  copyPrivately,
  earlierInstallation,
  installationIdOf,
  instanceOf,
  rootOf,
  type InstallerOptions,
} from './installation.js';

interface Dependencies {
  userHome: string;
  /** The application's own scripts. */
  scripts(): string;
}

/** What is particular to one runtime. Its folders and its plugins' form stand here and nowhere else. */
interface Host {
  script: string;
  versions(profile: string): readonly string[];
  unsupported: string;
  plugins(home: string, profile: string): string;
  /** Loads our script with the configuration of one installation. */
  loader(script: string, configFile: string): string;
}

/**
 * Versions are matched exactly, so a newer release is refused until it is listed here.
 */
const deepSeekVersions: Record<string, string[]> = { desktop: ['0.2.2-rc.5'], web: ['0.2.3-alpha.2'] };
const deepSeekProfile = (home: string, profile: string) => join(home, 'profiles', profile);

const hosts: Record<string, Host> = {
  'deepseek-harness': {
    script: 'lib/host/deepseek-origin',
    // An unknown profile has no versions, which makes the installation fail as unsupported.
    versions: (profile) => deepSeekVersions[profile] ?? [],
    unsupported: 'dsh_version_unsupported',
    // These plugins belong to one profile, whereas OpenCode's folder below serves the whole home.
    plugins: (home, profile) => join(deepSeekProfile(home, profile), 'plugins'),
    // Both values arrive as JSON string literals with their quotes, so they stand bare in the
    // template. Adding quotes here would break the module.
    loader: (script, configFile) => `import * as plugin from ${script};
export const { name, inject } = plugin;
export const apply = (context) => plugin.apply(context, { configFile: ${configFile} });
`,
  },
  opencode: {
    script: 'lib/host/opencode-origin',
    versions: () => openCodeVersions,
    unsupported: 'opencode_version_unsupported',
    plugins: (home) => join(home, 'plugins'),
    loader: (script, configFile) => `import { setupOpenCode } from ${script};
export default (context) => setupOpenCode(context, ${configFile});
`,
  },
};

/** Connects runtimes that load our plugin into their own process. It is one file in their folder for plugins. */
export function createHostedSetup({ userHome, scripts }: Dependencies) {
  // `isWired` compares the loader with this text character by character. Any change to a template,
  // a script path or the file name therefore makes existing installations count as not wired until
  // they are installed again.
  function wiring(runtime: string, home: string, profile: string, root: string) {
    const { script, plugins, loader } = hosts[runtime]!;
    const configFile = join(root, 'connection.json');
    // The import needs a file URL, as a plain path with spaces or a drive letter wouldn't do.
    const address = pathToFileURL(join(root, 'plugin', script)).href;
    const text = loader(JSON.stringify(address), JSON.stringify(configFile));
    return { configFile, file: join(plugins(home, profile), 'tavirn-origin.mjs'), text };
  }

  const installerOf = (runtime: string) =>
    async function install(options: InstallerOptions): Promise<Manifest> {
      const { directory, service, space, socket, binary } = options;
      const { script, versions, unsupported } = hosts[runtime]!;
      // There is no default home here: a missing one becomes '' and fails as not absolute.
      if (!isAbsolute(binary) || !isAbsolute(options.home ?? '')) throw new Failure('runtime_executable_required');
      const isDeepSeek = runtime === 'deepseek-harness';
      // An empty profile counts as none: '' becomes 'web' for DeepSeek and 'default' for OpenCode.
      const profile = options.profile || (isDeepSeek ? 'web' : 'default');
      const version = await options.runVersion(binary);
      if (!versions(profile).includes(version)) throw new Failure(unsupported);
      // Checked before the home is created, so a desktop that has no profile yet fails without
      // leaving folders behind.
      if (isDeepSeek && profile === 'desktop') await assertIdle(deepSeekProfile(options.home!, profile));
      // `realpath` fails on a missing folder, so the home is created first. The resolved path goes
      // into the instance id, which makes a link and its target one installation.
      await mkdir(options.home!, { recursive: true });
      const home = await realpath(options.home!);

      const instanceId = instanceOf(runtime, home, profile);
      const root = rootOf(directory, instanceId);
      const { configFile, file, text } = wiring(runtime, home, profile, root);
      await closeToOthers(root);
      const installationId = installationIdOf(await earlierInstallation(root, options));
      const config: RuntimeConnectionConfig = {
        version: 1,
        runtime,
        instanceId,
        installationId,
        profile,
        service,
        space,
        socket,
        root,
      };
      // Script and configuration must be complete before the loader appears, because the runtime
      // can load it from then on.
      await copyPrivately(scripts(), join(root, 'plugin'), [script]);
      // Any folder above, such as the user's home, could make it a module of another kind.
      await writeFile(join(root, 'plugin/package.json'), '{"type":"commonjs"}', { mode: 0o600 });
      await writePrivate(configFile, config);
      try {
        // A failure here leaves the private files but writes no manifest, so the caller never gets
        // an installation that the runtime can't load.
        await atomicFile(file, text, { durable: true });
      } catch (cause) {
        throw isDeepSeek ? new Failure('dsh_desktop_plugin_install_failed', { cause }) : cause;
      }
      const manifest = {
        ...config,
        home,
        binary,
        configFile,
        version,
        host: isDeepSeek ? profile : 'desktop',
        enabled: true,
        installed: true,
        ...(isDeepSeek && profile === 'web' && { launchCommand: launchCommand(binary, home) }),
      };
      await writePrivate(join(root, 'manifest.json'), manifest);
      return manifest;
    };

  function launchCommand(binary: string, home: string): string {
    // The variable is named only if the home isn't the default one: /data/dsh gives
    // "DSH_HOME=/data/dsh /usr/bin/dsh web", while .dsh in the user's home gives "/usr/bin/dsh
    // web".
    const elsewhere = home === join(userHome, '.dsh') ? '' : `DSH_HOME=${shown(home)} `;
    return `${elsewhere}${shown(binary)} web`;
  }

  return {
    installDeepSeek: installerOf('deepseek-harness'),
    installOpenCode: installerOf('opencode'),

    /** Whether the runtime still loads the plugin for this installation. */
    async isWired({ runtime, home = '', profile = '', root = '', installationId }: Manifest): Promise<boolean> {
      const { configFile, file, text } = wiring(runtime, home, profile, root);
      const saved = await readConfig(configFile);
      // Both must hold: the configuration may have passed to another installation while the loader
      // still has the same text, as that names only paths.
      return saved.installationId === installationId && (await readIfPresent(file)) === text;
    },

    // Runtimes that aren't in `hosts` have no list to check against and count as supported.
    supports: ({ runtime, profile = '' }: Manifest, version: string): boolean =>
      hosts[runtime]?.versions(profile).includes(version) ?? true,
  };
}

/** The application reads its plugins when it starts, and may write its profile as long as it runs. */
async function assertIdle(profile: string): Promise<void> {
  if (!(await unlessMissing(stat(profile)))) throw new Failure('dsh_desktop_profile_required');
  // Having no lock file means that no application holds the profile.
  const owner = await unlessMissing(readFile(join(profile, 'lock'), 'utf8'));
  // The lock holds a process id. A lock that a crashed application left names a process without a
  // birth and doesn't block the setup.
  if (owner && birthOf(Number(owner)) !== '') throw new Failure('dsh_desktop_profile_busy');
}

/** For people to read. */
const shown = (path: string) => (/^[\w./-]+$/.test(path) ? path : quoted(path));
