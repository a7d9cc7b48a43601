import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The secrets that stand in a text, as they are or in Base64. */
export const foundIn = (text: string, hidden: readonly string[]) =>
  hidden.filter((secret) => [secret, Buffer.from(secret).toString('base64')].some((form) => text.includes(form)));

/** Everything that the files in a folder hold. */
export function textOf(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
    .join('\n');
}
