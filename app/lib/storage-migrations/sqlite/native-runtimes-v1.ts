import { contractText } from '../../data-contracts/native-runtimes-v1.js';
import { checksum, type Migration } from './step.js';

/* Changes no table: from here on a file may hold records of the native runtimes. Released: never edit it. */
const shared = checksum(contractText, 'records of the native runtimes');

export const nativeRuntimeMigrations = {
  agents: { migration_id: 'agents-v2-v3-native-runtimes', from_version: 2, to_version: 3, checksum: shared },
  events: { migration_id: 'events-v5-v6-native-runtimes', from_version: 5, to_version: 6, checksum: shared },
} satisfies Record<string, Migration>;
