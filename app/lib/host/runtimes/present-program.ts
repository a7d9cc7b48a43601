import { basename, delimiter, isAbsolute, join } from 'node:path';
import { isExecutable } from './local-agents.js';

/** Where a program is by now: an update may have moved it to another folder of the search path. */
export async function presentProgram(binary: string, { PATH = '' }: NodeJS.ProcessEnv): Promise<string | undefined> {
  const others = PATH.split(delimiter).filter(isAbsolute);
  for (const file of [binary, ...others.map((folder) => join(folder, basename(binary)))]) {
    if (await isExecutable(file)) return file;
  }
  return undefined;
}
