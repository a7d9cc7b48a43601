import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { basename, delimiter, isAbsolute, join } from 'node:path';

/** Where a program is by now: an update may have moved it to another folder of the search path. */
export async function presentProgram(binary: string, { PATH = '' }: NodeJS.ProcessEnv): Promise<string | undefined> {
  const others = PATH.split(delimiter).filter(isAbsolute);
  for (const file of [binary, ...others.map((folder) => join(folder, basename(binary)))]) {
    const isThere = await access(file, constants.X_OK).then(
      () => true,
      () => false,
    );
    if (isThere) return file;
  }
  return undefined;
}
