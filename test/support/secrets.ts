import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The secrets that stand in a text, as they are or in Base64. */
export const foundIn = (text: string, hidden: readonly string[]) =>
  hidden.filter((secret) => [secret, Buffer.from(secret).toString('base64')].some((form) => text.includes(form)));

/** Everything that the files in a folder hold. One that has gone meanwhile can't leak anything. */
export function textOf(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => contents(join(entry.parentPath, entry.name)))
    .join('\n');
}

function contents(file: string): string {
  try {
    return readFileSync(file, 'latin1');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
    throw error;
  }
}
