import { lstat, readdir, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import type { Computer, Environment, NativeAgent } from '../agent.js';
import { readConfig } from '../protocol/connection.js';
import { createAgentCommands } from '../runtime-host.js';
import { pluginFolder } from '../setup/plugin-version.js';
import { createHermesCommands } from './commands.js';
import { createHermesRoad } from './road.js';
import { createHermesSetup } from './setup.js';

const unknownVersion = '版本未知';

export const hermes: NativeAgent = {
  candidates: ({ terminal }) => terminal,
  versionIn(line) {
    const unknown = /\bv?unknown\b(?:\s*\(([\d.]+)\))?/i.exec(line);
    if (!unknown) return undefined;
    return unknown[1] ? `构建 ${unknown[1]}` : unknownVersion;
  },
  /** It may look for updates before it prints anything. One that knows its profile works all the same. */
  versionWhenSlow: (computer, binary) =>
    activeProfile(computer, binary).then(
      () => unknownVersion,
      () => '',
    ),
  home: activeProfile,
  otherHomes: configuredProfiles,

  entry: '__init__.py',
  createSetup({ environment, ended, scripts }) {
    const run = createAgentCommands(environment, 'HERMES_HOME', ended);
    const { activateHermesPlugin, checkHermesTool } = createHermesCommands(run);
    return {
      install: createHermesSetup({ run, shipped: () => join(scripts(), 'integrations/hermes-origin') }),
      activate: activateHermesPlugin,
      prepareCheck: checkHermesTool,
    };
  },
  async servesAccount(manifest) {
    const { installationId, root } = await readConfig(join(pluginFolder(manifest), 'connection.json'));
    return installationId === manifest.installationId && root === manifest.root;
  },

  createRoad: createHermesRoad,
};

/** The folder of the active profile, as Hermes's own commands see it. */
async function activeProfile({ ask }: Computer, binary: string): Promise<string> {
  try {
    const file = (await ask(binary, ['config', 'path'], 15_000)).trim();
    if (/[\r\n]/.test(file) || !isAbsolute(file) || basename(file) !== 'config.yaml') throw new Error('no profile');
    return await realpath(dirname(file));
  } catch (cause) {
    throw new Failure('hermes_profile_detection_failed', { cause });
  }
}

async function configuredProfiles(userHome: string): Promise<Environment[]> {
  const folder = join(userHome, '.hermes', 'profiles');
  const names = (await readdir(folder).catch(() => [])).filter((name) => /^[\w.-]+$/.test(name));
  const isConfigured = (name: string) =>
    lstat(join(folder, name, 'config.yaml')).then(
      (entry) => entry.isFile(),
      () => false,
    );
  const configured = await Promise.all(names.map(isConfigured));
  return names.filter((_, at) => configured[at]).map((profile) => ({ home: join(folder, profile), profile }));
}
