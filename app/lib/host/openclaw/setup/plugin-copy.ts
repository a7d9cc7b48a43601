import { cp, lstat, mkdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure, systemCode } from '../../../contracts/failure.js';
import { atomicJSON, publishFolder, syncTree, unlessMissing } from '../../files.js';
import { readRegularJSON, type PluginConnection } from './plugin-plan.js';

const connectionFile = (folder: string) => join(folder, 'connection.json');
const backupOf = (folder: string) => `${folder}.previous`;

type InstalledConnection = Partial<PluginConnection> & { version?: unknown };

/** Null when there is none that the plugin could read. */
export async function readInstalledConnection(folder: string): Promise<InstalledConnection | null> {
  try {
    return (await readRegularJSON(connectionFile(folder), 4096)) as InstalledConnection | null;
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'ELOOP', undefined].includes(systemCode(error))) return null;
    throw error;
  }
}

export const readBackedUpConnection = (folder: string) => readInstalledConnection(backupOf(folder));

export function isBoundTo(installed: InstalledConnection | null, expected: PluginConnection): boolean {
  const names = ['socket', 'service', 'space', 'installationId'] as const;
  return installed?.version === 1 && names.every((name) => installed[name] === expected[name]);
}

export const writeConnection = (folder: string, connection: PluginConnection): Promise<void> => {
  const { socket, service, space, installationId } = connection;
  return atomicJSON(connectionFile(folder), { version: 1, socket, service, space, installationId });
};

export const backupExists = async (folder: string): Promise<boolean> =>
  (await unlessMissing(lstat(backupOf(folder)))) !== null;

/** False when there is nothing to back up. A backup that is there is complete. */
export async function backUpPlugin(folder: string, report: () => void): Promise<boolean> {
  const entry = await unlessMissing(lstat(folder));
  if (!entry) return false;
  if (!entry.isDirectory()) throw new Failure('openclaw_plugin_path_conflict');
  report();
  const partial = `${backupOf(folder)}.partial`;
  await rm(partial, { recursive: true, force: true });
  await cp(folder, partial, { recursive: true, verbatimSymlinks: true });
  await publishFolder(partial, backupOf(folder));
  return true;
}

export async function restorePlugin(folder: string): Promise<void> {
  try {
    await rm(folder, { recursive: true, force: true });
    await rename(backupOf(folder), folder);
  } catch (cause) {
    throw new Failure('openclaw_plugin_restore_required', { cause });
  }
}

/** Puts a release into the plugin's folder, over what is there. */
export async function copyPlugin(source: string, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // Older releases brought it along.
  await rm(join(folder, 'skills', 'tavirn-feedback'), { recursive: true, force: true });
  await cp(source, folder, { recursive: true });
  await syncTree(folder);
}

/** The installation has proved that it runs, so its predecessor can go. */
export async function confirmAgentPluginBackup(folder: string, installationId: string | undefined): Promise<void> {
  const connection = JSON.parse(await readFile(connectionFile(folder), 'utf8')) as InstalledConnection | null;
  if (!installationId || connection?.installationId !== installationId) {
    throw new Failure('openclaw_plugin_reload_unconfirmed');
  }
  await rm(backupOf(folder), { recursive: true, force: true });
}
