import { lstatSync } from 'node:fs';
import { domainCompatibility, type Domain } from '../../../storage-migrations/sqlite/index.js';
import { versionOf } from '../coordination.js';
import { openDomainFile } from '../sqlite.js';
import { verifyLayout } from './layout.js';
import type { OpenStores } from './pass.js';

/** By file: how it stood when its layout was last found right. */
const checked = new Map<string, string>();

/** Whether this domain file needs nothing from the pass. It is opened only if somebody touched it since. */
export function isCurrent(file: string, domain: Domain, namespace_id: string, open: OpenStores): boolean {
  const state = stateOf(file);
  if (state && checked.get(file) === state + namespace_id) return true;
  const db = open.get(domain) ?? openDomainFile(file);
  open.set(domain, db);
  const { write_version } = domainCompatibility[domain];
  if (versionOf(db) !== write_version || db.pragma('journal_mode', { simple: true }) !== 'wal') return false;
  try {
    verifyLayout(db, domain, write_version, namespace_id);
  } catch {
    // The pass finds it again, and says it in its own order.
    return false;
  }
  if (state) checked.set(file, state + namespace_id);
  return true;
}

/**
 * Some file systems tell times in steps of two seconds: until then, another change could go unnoticed.
 * A time from later than now is from before the clock was set.
 */
const settlingTime = 2000;

function stateOf(file: string): string | undefined {
  const changed = [file, `${file}-wal`].map((path) => lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0);
  return Math.abs(Date.now() - Math.max(...changed)) <= settlingTime ? undefined : stampOf(file);
}

/** Moves with every change of a database. */
export function stampOf(file: string): string {
  const stamps = [file, `${file}-wal`].map((path) => {
    const info = lstatSync(path, { bigint: true, throwIfNoEntry: false });
    return info ? `${info.dev} ${info.ino} ${info.size} ${info.mtimeNs} ${info.ctimeNs}` : 'none';
  });
  return stamps.join(' ');
}
