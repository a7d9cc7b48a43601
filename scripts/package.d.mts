interface PackageOptions {
  /** Where the archive goes. */
  folder: string;
  version?: string;
  officialURL?: string;
  feed?: { url: string; publicKey: string };
}

/** Gives the archive's path. */
export function makePackage(options: PackageOptions): Promise<string>;
/** Gives the path of the feed. The key is PEM. */
export function signRelease(release: { archive: string; key: string; notes?: string }): string;
