import { closeSync, openSync } from 'node:fs';
import SQLite, { type Database } from 'better-sqlite3';
import { Failure, systemCode } from '../app/lib/contracts/failure.js';

/** A connection that nobody refers to would be closed, and its lock be free. */
const held: Database[] = [];

/**
 * One process at a time delivers for an account. The lock is SQLite's own on an empty file: the system frees it with
 * the process, however that ends. A predecessor may need some seconds to leave.
 */
export async function takeLock(file: string, patience = 5000): Promise<void> {
  const name = `${file}.lock`;
  closeSync(openSync(name, 'a', 0o600));
  const db = new SQLite(name, { timeout: 0 });
  held.push(db);
  const until = performance.now() + patience;
  while (!begin(db)) {
    if (performance.now() > until) throw new Failure('bridge_already_running');
    await new Promise((done) => setTimeout(done, 50));
  }
}

function begin(db: Database): boolean {
  try {
    db.exec('BEGIN EXCLUSIVE');
    return true;
  } catch (error) {
    if (systemCode(error)?.startsWith('SQLITE_BUSY')) return false;
    throw error;
  }
}
