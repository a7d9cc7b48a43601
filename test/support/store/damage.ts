import { readFileSync, writeFileSync } from 'node:fs';
import { openDomainFile } from '../../../app/lib/repositories/storage/index.js';

/** One wrong byte in a database that nobody uses, wherever this JSON begins. */
export function spoilJSON(file: string, beginning: string): void {
  // What stands in its log gets into the file.
  openDomainFile(file).close();
  const content = readFileSync(file, 'latin1');
  writeFileSync(file, content.replaceAll(beginning, `!${beginning.slice(1)}`), 'latin1');
}

/** Garbage in place of the first page with this text, in a database that nobody uses. */
export function tearPage(file: string, text: string): void {
  openDomainFile(file).close();
  const content = readFileSync(file);
  const page = content.indexOf(text) & ~4095;
  writeFileSync(file, content.fill('x', page, page + 4096));
}
