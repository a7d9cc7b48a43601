import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

/** One word for the shell, whatever is in it. */
export const quoted = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`;

/** Gives way to a program of ours, with everything that was said to the launcher. */
export const startOf = (program: string): string => `exec ${quoted(process.execPath)} ${quoted(program)} "$@"`;

/** Writes a shell script that can be started as a program. */
export async function writeLauncher(file: string, script: string): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, `#!/bin/sh\n${script}\n`);
  await chmod(file, 0o755);
}
