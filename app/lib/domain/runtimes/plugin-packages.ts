import { isVersion, supportsVersion } from '../version.js';

/** One of our plugins inside native runtimes. */
export interface PluginPackage {
  id: string;
  name: string;
  files: readonly string[];
}

/** `package.json` of a release, as far as we look at it. */
export interface PackageMetadata {
  name: string;
  version: string;
  dependencies?: Record<string, string>;
  tavirn: { pluginId: string; contractVersion: number; minimumDesktopVersion: string };
}

const pluginPackage = (id: string, files: readonly string[]): PluginPackage => ({ id, name: `@tavirn/${id}`, files });
const local = pluginPackage('local-runtime-origin', ['binding', 'cli', 'codex-observer', 'package.json']);
const packages = new Map([
  ['claude-code', local],
  ['codex', local],
  ['hermes', pluginPackage('hermes-origin', ['plugin.yaml', 'identity.py', '__init__.py', 'package.json'])],
]);

/** Undefined for runtimes whose plugin comes and goes with the application. */
export const packageOf = (runtime: string): PluginPackage | undefined => packages.get(runtime);

export function isPackage(value: unknown, { id, name }: PluginPackage): value is PackageMetadata {
  const metadata = value as Partial<PackageMetadata> | null | undefined;
  const { pluginId, minimumDesktopVersion } = metadata?.tavirn ?? {};
  return metadata?.name === name && isVersion(metadata.version) && pluginId === id && isVersion(minimumDesktopVersion);
}

/** `own` is the release that the application brings along: its libraries are those that a plugin can have. */
export function isCompatible(release: PackageMetadata, own: PackageMetadata, desktopVersion: string): boolean {
  const libraries = ({ dependencies = {} }: PackageMetadata) => JSON.stringify(Object.entries(dependencies).sort());
  const { contractVersion, minimumDesktopVersion } = release.tavirn;
  const supported = contractVersion === 1 && supportsVersion(desktopVersion, minimumDesktopVersion);
  return supported && libraries(release) === libraries(own);
}
