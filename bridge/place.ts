import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The sources lie one folder below it, and so does the built program. */
export const applicationFolder = dirname(dirname(fileURLToPath(import.meta.url)));
