import SQLite from 'better-sqlite3';
import type {
  ArtifactBinding,
  ArtifactBindingStore,
  ArtifactDeletion,
} from '../../../app/lib/contracts/artifacts/artifact-bindings.js';
import { artifactIdentity } from '../../../app/lib/domain/artifacts/artifact-identity.js';
import { hash } from '../../../app/lib/domain/facts.js';
import { device } from './records.js';

type Reads = Pick<ArtifactBindingStore, 'listManagedArtifactBindings' | 'listArtifactDeletions' | 'deletedBindingIDs'>;

function withFile<Result>(statePath: string, run: (db: SQLite.Database) => Result): Result {
  const db = new SQLite(`${statePath}.bindings.sqlite`);
  try {
    db.exec(`CREATE TABLE IF NOT EXISTS bindings (id TEXT PRIMARY KEY, artifact TEXT UNIQUE, record TEXT);
      CREATE INDEX IF NOT EXISTS deleted ON bindings (id) WHERE record IS NULL`);
    return run(db);
  } finally {
    db.close();
  }
}

const deletedIds = (statePath: string) =>
  withFile(statePath, (db) => db.prepare<[], string>('SELECT id FROM bindings WHERE record IS NULL').pluck().all());

/** Bindings in a file of their own, as the real store keeps them. A deleted one leaves its id. */
export const testBindings: Reads = {
  listManagedArtifactBindings: (statePath, _device, after = '', limit = -1) =>
    withFile(statePath, (db) => {
      const next = 'SELECT record FROM bindings WHERE artifact > ? ORDER BY artifact LIMIT ?';
      const records = db.prepare<unknown[], string>(next).pluck().all(after, limit);
      return records.map((record) => JSON.parse(record) as ArtifactBinding);
    }),
  listArtifactDeletions: (statePath) => deletedIds(statePath).map((binding_id) => ({ binding_id }) as ArtifactDeletion),
  deletedBindingIDs: (statePath) => new Set(deletedIds(statePath)),
};

export function saveBindings(statePath: string, bindings: readonly (ArtifactBinding | string)[]): void {
  withFile(statePath, (db) =>
    db.transaction(() => {
      const upsert = db.prepare('INSERT OR REPLACE INTO bindings VALUES (?, ?, ?)');
      for (const binding of bindings) {
        if (typeof binding === 'string') upsert.run(binding, null, null);
        else upsert.run(binding.origin.id, binding.object.externalId, JSON.stringify(binding));
      }
    })(),
  );
}

export const bindingName = (number: number) => hash(['binding', number]).slice(0, 32);

export function testBinding(number: number, origin: Partial<ArtifactBinding['origin']> = {}): ArtifactBinding {
  return {
    device_id: device,
    session_id: `session-${number}`,
    agent_id: 'main',
    object: { ...artifactIdentity('github', 'pull_request', number + 1), title: `Plan ${number}`, url: '' },
    origin: { id: bindingName(number), status: 'verified', ...origin },
  };
}
