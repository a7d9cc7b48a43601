/*
 * Prints the version from the application's metadata, followed by a line break.
 */
import { readApplicationMetadata } from '../../app/lib/host/application-files.js';
import { applicationFolder } from '../place.js';

export function command(): void {
  process.stdout.write(`${readApplicationMetadata(applicationFolder).version}\n`);
}
