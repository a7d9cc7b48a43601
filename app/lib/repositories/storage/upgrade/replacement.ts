import type { Database } from 'better-sqlite3';
import application from '../../../../../package.json' with { type: 'json' };
import { Failure } from '../../../contracts/failure.js';
import type { Artifact } from '../../../data-contracts/index.js';
import { domainCompatibility, domains, stepsUpTo, type Domain } from '../../../storage-migrations/sqlite/index.js';
import { replaceDamagedBindings, type KnownBinding } from '../../artifacts/damaged-bindings.js';
import { openCoordination, versionOf } from '../coordination.js';
import { domainFile } from '../files.js';
import { isUnreadable, readUnless } from '../mending.js';
import { openDomainFile, setDatabaseAside, transaction } from '../sqlite.js';
import { initialize } from './baseline.js';
import { verifyLayout } from './layout.js';
import { recordStep } from './ledger.js';
import { unfinishedJobs } from './pass.js';
import { verifyDB } from './verify.js';

/**
 * Sets an account's damaged databases aside and puts new ones in their place. Nobody else may be at work in them.
 * The relations refer to the others, and are derived from them and the bindings: they always begin anew.
 */
export function replaceDamagedStores(statePath: string): void {
  const file = (name: string) => domainFile(statePath, name);
  // The relationships tell which ones there were, as long as they are still there.
  replaceDamagedBindings(statePath, () => knownBindings(file('relations')));
  // Under another name these would be refused, although nothing is wrong with them.
  const names = ['events', 'agents'].flatMap((domain) => inSound(file(domain), nameOfStore) ?? []);
  const goesOn = (control: Database) => {
    const own = control.prepare<[], string>('SELECT namespace_id FROM identity').pluck().get()!;
    const sound = control.pragma('integrity_check', { simple: true }) === 'ok';
    return sound && (names.length === 0 || names.includes(own)) && unfinishedJobs(control).length === 0;
  };
  if (inSound(file('coordination-lock'), versionOf) === undefined) setDatabaseAside(file('coordination-lock'));
  if (!inSound(file('coordination'), goesOn)) setDatabaseAside(file('coordination'));
  const { control, namespace_id } = openCoordination(file('coordination'), names[0]);
  control.close();

  for (const domain of domains) {
    const verify = (db: Database) => {
      verifyLayout(db, domain, versionOf(db), namespace_id);
      verifyDB(db, domain, namespace_id);
      return true;
    };
    if (domain !== 'relations' && inSound(file(domain), verify)) continue;
    setDatabaseAside(file(domain));
    create(file(domain), domain, namespace_id);
  }
}

/** Undefined when the database is damaged. A full disk and the like are no reason to give it up. */
const inSound = <Result>(file: string, read: (db: Database) => Result): Result | undefined =>
  readUnless((error) => error instanceof Failure || isUnreadable(error), file, read);

/** As far as they can be read. */
function knownBindings(relations: string): KnownBinding[] {
  const known: KnownBinding[] = [];
  inSound(relations, (db) => {
    const all = `SELECT device, relationships.id, artifacts.payload FROM relationships
      JOIN artifacts USING (device) WHERE artifacts.id = artifact_id AND json_valid(artifacts.payload)`;
    for (const [device, id, payload] of db.prepare<[], [string, string, string]>(all).raw().iterate()) {
      known.push({ device, id, artifact: JSON.parse(payload) as Artifact });
    }
  });
  return known;
}

const nameOfStore = (db: Database) => db.prepare<[], string>('SELECT namespace_id FROM domain_identity').pluck().get();

function create(file: string, domain: Domain, namespace_id: string): void {
  const db = openDomainFile(file);
  transaction(db, () => {
    initialize(db, domain, namespace_id);
    for (const step of stepsUpTo(domain, domainCompatibility[domain].write_version)) {
      step.apply?.(db);
      recordStep(db, { ...step, from_version: versionOf(db) }, application.version);
    }
  });
  db.close();
}
