import type { PluginUpdate, RegistryCandidate } from '../../contracts/openclaw/plugin-update.js';
import { isNewer, isVersion, supportsVersion } from '../version.js';

export const pluginPackageName = '@tavirn/openclaw-origin';

export const pluginUpdateSteps = [
  'backup',
  'copying',
  'plugin_install',
  'plugin_enable',
  'permissions_save',
  'plugin_reload',
];

const files = ['index.mjs', 'diagnostics.mjs', 'sender.mjs', 'openclaw.plugin.json', 'package.json'];

/** The files that a release consists of, by the format of its plan. */
export const pluginArtifacts = { 1: [...files, 'rules.mjs', 'platforms/origin-markers.mjs'], 2: files };

export const isOptionalVersion = (value: unknown): value is string | undefined =>
  value === undefined || isVersion(value);

export const isChangeList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= 12 && value.every((text) => typeof text === 'string' && text.length <= 300);

/** Whether a release of the registry goes before what the application brings along. */
export function preferNpmPlugin(
  candidate: RegistryCandidate | null | undefined,
  bundled: Pick<PluginUpdate, 'available' | 'needsRepair' | 'installedVersion' | 'version'>,
): candidate is RegistryCandidate {
  if (!candidate || bundled.needsRepair) return false;
  const { installedVersion, version } = bundled;
  return (
    isNewer(candidate.version, installedVersion) && (!bundled.available || supportsVersion(candidate.version, version))
  );
}

/** What an update brings, as far as it is written in English. */
export function pluginReleaseNotes(plan: Pick<PluginUpdate, 'changes' | 'changesByLocale'> | null | undefined) {
  const texts: unknown = plan?.changesByLocale?.en ?? plan?.changes;
  if (!Array.isArray(texts)) return [];
  const readable = (text: unknown): text is string =>
    typeof text === 'string' && text.trim() !== '' && text.length <= 300 && !/\p{Script=Han}/u.test(text);
  return texts.filter(readable).slice(0, 12);
}
