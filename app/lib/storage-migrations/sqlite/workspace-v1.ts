import { contractText } from '../../data-contracts/workspace-v2.js';
import { checksum, type Migration } from './step.js';

/* Changes no table: from here on a file may hold records of the workspace providers. Released: never edit it. */
const shared = checksum(contractText, 'records of the workspace providers');

export const workspaceDomainMigrations = {
  events: { migration_id: 'events-v4-v5-workspace', from_version: 4, to_version: 5, checksum: shared },
  relations: { migration_id: 'relations-v2-v3-workspace', from_version: 2, to_version: 3, checksum: shared },
} satisfies Record<string, Migration>;
