import { createHash } from 'node:crypto';
import type { Database } from 'better-sqlite3';

export type Domain = 'agents' | 'events' | 'relations';

/** One released change of a domain file. Its definition never changes: every store remembers the checksum. */
export interface Migration {
  migration_id: string;
  from_version: number;
  to_version: number;
  checksum: string;
}

export type Apply = (db: Database) => void;

/** Over the texts that define a step: the same in every build, whatever bundles or minifies the code around them. */
export function checksum(...definitions: string[]): string {
  const hash = createHash('sha256');
  for (const definition of definitions) hash.update(definition);
  return hash.digest('hex');
}
