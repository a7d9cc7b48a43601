import { readFileSync, writeFileSync } from 'node:fs';
import { openDomainFile } from '../../../app/lib/repositories/storage/index.js';

/** One wrong byte in a database that nobody uses, wherever this JSON begins. */
export function spoilJSON(file: string, beginning: string): void {
  // What stands in its log gets into the file.
  openDomainFile(file).close();
  const content = readFileSync(file, 'latin1');
  writeFileSync(file, content.replaceAll(beginning, `!${beginning.slice(1)}`), 'latin1');
}
