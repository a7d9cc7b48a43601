import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { domains } from '../../../storage-migrations/sqlite/index.js';
import { accountStores } from '../accounts.js';
import { domainFile } from '../files.js';
import { stampOf } from './current.js';

/*
 * How the application left its stores. When they still stand like that at the next start, nothing but this
 * application has written to them, and it had finished.
 */

const noteFile = (root: string) => join(root, '.upgrade', 'clean-end.json');

function stateOfStores(root: string, applicationVersion: string): string {
  const stores = accountStores(root).map((statePath) => [
    statePath.slice(root.length),
    ...[...domains, 'coordination'].map((name) => stampOf(domainFile(statePath, name))),
  ]);
  return JSON.stringify({ version: 1, applicationVersion, stores });
}

export function noteCleanEnd(root: string, applicationVersion: string): void {
  const file = noteFile(root);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, stateOfStores(root, applicationVersion), { mode: 0o600 });
}

/** Whether the last end was a clean one. The note holds for one start only. */
export function takeCleanEnd(root: string, applicationVersion: string): boolean {
  let note: string;
  try {
    note = readFileSync(noteFile(root), 'utf8');
    rmSync(noteFile(root));
  } catch {
    return false;
  }
  return note === stateOfStores(root, applicationVersion);
}
