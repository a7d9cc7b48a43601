import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
  unlinkSync,
  type BigIntStats,
} from 'node:fs';
import { basename, dirname } from 'node:path';
import { Failure, systemCode } from '../../contracts/failure.js';
import { sha256 } from '../../domain/facts.js';
import { unlessDamaged } from '../files.js';

/* What the Bridge writes beside an account's state. All of it comes from outside: nothing is taken on trust. */

export const feedFolder = (statePath: string, partition: string) => `${statePath}.domain-feed/${partition}`;
export const historyFolder = (statePath: string, partition: string) => `${statePath}.history/${partition}`;
/** Names the file of a task there, and says below the device's folder what the user has hidden. */
export const historyName = (task: string) => `${sha256(task)}.json`;
export const noticesFolder = (statePath: string, partition: string) => `${statePath}.notices/${partition}`;
export const manifestsFolder = (statePath: string) => `${statePath}.reply-manifests`;
export const receiptsFolder = (statePath: string) => `${statePath}.reply-receipts`;
export const queueFile = (statePath: string, partition: string) => `${statePath}.batches/${partition}/state.json`;

const MiB = 2 ** 20;

/** What a file is that can't be opened as one of ours; the rest of the journal goes on. */
const foreign = new Set(['ELOOP', 'EACCES', 'EPERM', 'EISDIR', 'ENXIO']);

/** Reads a journal file. `info` tells later whether it is still the same one. */
export function readJournalFile(file: string, limit = 16 * MiB): { info: BigIntStats; value: unknown } {
  let descriptor: number;
  try {
    descriptor = openSync(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  } catch (error) {
    if (foreign.has(systemCode(error) ?? '')) throw new Failure('domain_source_invalid', { cause: error });
    throw error;
  }
  try {
    const info = fstatSync(descriptor, { bigint: true });
    if (!info.isFile() || info.size > limit) throw new Failure('domain_source_invalid');
    const text = readFileSync(descriptor, 'utf8');
    try {
      return { info, value: JSON.parse(text) as unknown };
    } catch (error) {
      throw new Failure('invalid_json', { cause: error });
    }
  } finally {
    closeSync(descriptor);
  }
}

/** The file's content, or null when there is none. */
export function readIfThere(file: string, limit?: number): unknown {
  try {
    return readJournalFile(file, limit).value;
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return null;
    throw error;
  }
}

/** The manifest or the receipt of one batch. */
export const readReplyFile = (folder: string, batch: string) => readIfThere(`${folder}/${batch}.json`, 4 * MiB);

const feedName = /^[0-9]{20}-[a-f0-9]{64}\.json$/;

/** Deletes a captured commit. False: it stays, since it isn't, or may not be, the file that was read. */
export function consumeFeed(statePath: string, partition: string, file: string, info: BigIntStats): boolean {
  const folder = feedFolder(statePath, partition);
  if (dirname(file) !== folder || !feedName.test(basename(file))) return false;
  try {
    if (!lstatSync(folder).isDirectory()) return false;
    const now = lstatSync(file, { bigint: true });
    const members = ['dev', 'ino', 'size', 'ctimeNs'] as const;
    if (!now.isFile() || members.some((name) => now[name] !== info[name])) return false;
    unlinkSync(file);
    return true;
  } catch (error) {
    return systemCode(error) === 'ENOENT';
  }
}

/** Why each batch of the Bridge's queue waits. The Bridge writes a damaged queue anew. */
export function readWaitReasons(statePath: string, partition: string): Map<string, string> {
  const queue = unlessDamaged(() => readIfThere(queueFile(statePath, partition))) as { batches?: object } | null;
  const reasons = new Map<string, string>();
  for (const [id, batch] of Object.entries(queue?.batches ?? {})) {
    const reason = (batch as { wait_reason?: unknown } | null)?.wait_reason;
    if (typeof reason === 'string' && reason) reasons.set(id, reason);
  }
  return reasons;
}
