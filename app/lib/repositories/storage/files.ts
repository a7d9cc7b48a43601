import { dirname, join } from 'node:path';

/** The file of that name in the data folder of the account that `statePath` lies in. */
export function domainFile(statePath: string, name: string): string {
  return join(dirname(statePath), 'data', `${name}.sqlite`);
}
