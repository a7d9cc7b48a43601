import { createHash } from 'node:crypto';
import { closeSync, fsyncSync, mkdirSync, openSync, readSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { domainFile } from '../files.js';

export function backupsFolder(statePath: string): string {
  return makeFolder(join(dirname(domainFile(statePath, 'any')), 'backups'));
}

export function makeFolder(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Copies the committed state of an open database into a new file. */
export function copyDatabase(db: Database, file: string): void {
  // The engine would create the copy readable for everybody, but it also fills an empty file.
  closeSync(openSync(file, 'wx', 0o600));
  removedIfFails(file, () => {
    db.prepare('VACUUM INTO ?').run(file);
    flush(file);
  });
}

/** On a full disk, each further try would take what the user has freed since. */
export function removedIfFails<Result>(path: string, fill: () => Result): Result {
  try {
    return fill();
  } catch (error) {
    rmSync(path, { recursive: true, force: true });
    throw error;
  }
}

/** Makes a file's content, or a folder's list of names, survive a loss of power. */
export function flush(path: string): void {
  const descriptor = openSync(path, 'r');
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

export function fileDigest(file: string): string {
  const hash = createHash('sha256');
  const piece = Buffer.allocUnsafe(256 * 1024);
  const descriptor = openSync(file, 'r');
  try {
    for (let size; (size = readSync(descriptor, piece)) > 0;) hash.update(piece.subarray(0, size));
  } finally {
    closeSync(descriptor);
  }
  return hash.digest('hex');
}
