import { domainFile } from './files.js';
import { openDomainFile, statement } from './sqlite.js';

/**
 * Keeps the files open through many entries into the storage: whoever closes the last connection
 * has to flush the file. The connections only wait; they never hold a lock.
 */
export function keepStoresOpen(statePath: string): () => void {
  const open = (['events', 'relations'] as const).map((domain) => {
    const db = openDomainFile(domainFile(statePath, domain));
    statement(db, 'SELECT 1 FROM metadata LIMIT 1').get();
    return db;
  });
  return () => open.forEach((db) => db.close());
}
