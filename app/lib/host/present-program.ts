import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { basename, delimiter, isAbsolute, join } from 'node:path';
import { systemCode } from '../contracts/failure.js';

/** Where a program is by now: an update may have moved it to another folder of the search path. */
export async function presentProgram(binary: string, { PATH = '' }: NodeJS.ProcessEnv): Promise<string | undefined> {
  const others = PATH.split(delimiter).filter(isAbsolute);
  for (const file of [binary, ...others.map((folder) => join(folder, basename(binary)))]) {
    if (await isExecutable(file)) return file;
  }
  return undefined;
}

/** The same for whoever starts it: a program that is gone fails then. */
export const programToStart = async (binary: string, environment: NodeJS.ProcessEnv): Promise<string> =>
  (await presentProgram(binary, environment)) ?? binary;

export async function isExecutable(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    return (await stat(file)).isFile();
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'].includes(systemCode(error) ?? '')) return false;
    throw error;
  }
}
