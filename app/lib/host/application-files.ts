import { readFileSync } from 'node:fs';
import { access, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from './files.js';

export interface ApplicationMetadata {
  version: string;
  tavirnDistribution?: 'signed' | 'release' | 'qa';
  tavirnBuildID?: string;
  /** The service that this package was made for, if it isn't the official one. */
  tavirnOfficialURL?: string;
  tavirnPluginPackage?: string;
  /** Where our plugins are published: an origin, over HTTPS. */
  tavirnPluginRegistry?: string;
}

/** Synchronous: everything that is built at start may depend on it. */
export function readApplicationMetadata(folder: string): ApplicationMetadata {
  return JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as ApplicationMetadata;
}

export async function preferencesExist(file: string): Promise<boolean> {
  return (await unlessMissing(access(file))) !== null;
}

/** The user chose the path in a save dialog, and so agreed to replace what is there. */
export async function writeDiagnosticFile(path: string, text: string): Promise<void> {
  await writeFile(path, text, { mode: 0o600 });
}
