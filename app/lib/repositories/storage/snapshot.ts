import type { Database } from 'better-sqlite3';
import type { Domain } from '../../storage-migrations/sqlite/index.js';
import { domainFile } from './files.js';
import type { GateOptions } from './gate-context.js';
import { withDomainStorage } from './gate.js';
import { openDomainFile } from './sqlite.js';
import { attachOthers, findLostReference, verifyFiles, type DomainFiles } from './upgrade/verify.js';

/* What a store holds at one moment: it may be read without keeping anybody else out, however long that takes. */

export async function readSnapshot<Result>(
  statePath: string,
  domain: Domain,
  read: (db: Database) => Promise<Result>,
): Promise<Result> {
  const db = withDomainStorage(statePath, ({ statePath: path }) => {
    const file = openDomainFile(domainFile(path, domain));
    holdMoment(file);
    return file;
  });
  try {
    return await read(db);
  } finally {
    db.close();
  }
}

/** The first read of a transaction fixes what all of it sees. */
function holdMoment(db: Database, names = ['main']): void {
  db.exec(['BEGIN', ...names.map((name) => `SELECT 1 FROM ${name}.metadata`)].join(';'));
}

/** Opens an account's stores. What it returns checks everything that was in them, and closes them. */
export function openForVerification(statePath: string, options: GateOptions): () => void {
  return withDomainStorage(
    statePath,
    ({ statePath: path, namespace_id }) => {
      const open = (domain: Domain) => openDomainFile(domainFile(path, domain));
      const files: DomainFiles = { agents: open('agents'), events: open('events'), relations: open('relations') };
      attachOthers(files);
      holdMoment(files.agents);
      holdMoment(files.events);
      holdMoment(files.relations, ['main', 'agents_file', 'events_file']);
      return () => {
        verifyFiles(files, namespace_id, options.onProgress);
        findLostReference(files);
        for (const db of Object.values(files)) db.close();
      };
    },
    options,
  );
}
