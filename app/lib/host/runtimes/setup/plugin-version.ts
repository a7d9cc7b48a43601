import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Manifest } from '../../../contracts/profile.js';
import { isVersion } from '../../../domain/version.js';
import { readNativeFile, settingsIn } from './native-files.js';

export const pluginFolder = ({ pluginPath, root = '' }: Manifest): string => pluginPath ?? join(root, 'plugin');

export const isRegularFile = (file: string): Promise<boolean> =>
  lstat(file).then(
    (entry) => entry.isFile(),
    () => false,
  );

/** The release that lies complete in a folder, '' when there is none. */
export async function pluginVersion(folder: string, packageId: string, files: readonly string[]): Promise<string> {
  try {
    const { name, version } = settingsIn(readNativeFile(join(folder, 'package.json')));
    const complete = await Promise.all(files.map((file) => isRegularFile(join(folder, file))));
    const known = name === `@tavirn/${packageId}` && isVersion(version);
    return known && complete.every(Boolean) ? version : '';
  } catch {
    return '';
  }
}
