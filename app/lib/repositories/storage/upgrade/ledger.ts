import type { Database } from 'better-sqlite3';
import type { Migration } from '../../../storage-migrations/sqlite/index.js';

/** Notes a step that was just applied and raises the file's version, inside the step's own transaction. */
export function recordStep(db: Database, step: Migration, applicationVersion: string): void {
  const { migration_id, from_version, to_version, checksum } = step;
  db.prepare('INSERT INTO migration_ledger VALUES (?, ?, ?, ?, ?, ?)').run(
    migration_id,
    from_version,
    to_version,
    checksum,
    Date.now(),
    applicationVersion,
  );
  db.pragma(`user_version = ${to_version}`);
}
