import { isVersion, supportsVersion } from '../version.js';

/** One of our plugins inside native runtimes. */
export interface PluginPackage {
  id: string;
  name: string;
  files: readonly string[];
  /** From this release on it can tell its agent of reviews. */
  reviewsSince: string;
}

/** `package.json` of a release, as far as we look at it. */
export interface PackageMetadata {
  name: string;
  version: string;
  dependencies?: Record<string, string>;
  tavirn: { pluginId: string; contractVersion: number; minimumDesktopVersion: string };
}

export const pluginPackage = (id: string, files: readonly string[], reviewsSince: string): PluginPackage => ({
  id,
  name: `@tavirn/${id}`,
  files,
  reviewsSince,
});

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
