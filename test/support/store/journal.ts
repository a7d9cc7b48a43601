/*
 * Writes JSON files beside a state path. Each writer derives its path by adding a suffix to
 * `statePath`, so `/x/state` has its feed below `/x/state.domain-feed/`, and leaves the writing to
 * writeJournal. Hashes in file names come from the content's own key or number, so writing the
 * same one again replaces the file.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, renameSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { ArtifactBinding } from '../../../app/lib/contracts/artifacts/artifact-bindings.js';
import type { ReplyManifest } from '../../../app/lib/contracts/bridge.js';
import { testBinding } from './bindings.js';

/* Writes what the Bridge writes. */

export const partition = 'd'.repeat(64);
export const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

export interface TaskChanges {
  payload?: object;
  binding?: ArtifactBinding;
  /**
   * Further members land at the top level of the task and may replace `id` or `version`.
   */
  [member: string]: unknown;
}

/** A task about one platform event, for the conversation of a binding. */
export function receivedTask(id: string, { payload, binding = testBinding(0), ...changes }: TaskChanges = {}) {
  // Later spreads win: `payload` is merged into the default payload member by member. The message
  // is JSON text inside the JSON, so a reader has to parse it separately.
  return {
    ...{ version: 1, id, received_at: 2_000_000_000 },
    payload: {
      ...{ object: binding.object, binding_id: binding.origin.id, source_event_id: `source-${id}`, repo: 'a/b' },
      ...{ target_session_id: binding.session_id, target_agent_id: 'main', created_at: 1_700_000_000 },
      message: JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: `Comment of ${id}` }),
      ...payload,
    },
    ...changes,
  };
}

/** In one step, as the Bridge does. A time makes the file look that old. */
export function writeJournal(file: string, content: unknown, at?: number): string {
  mkdirSync(dirname(file), { recursive: true });
  // A string is written as it stands, so a caller can also write text that isn't valid JSON.
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  // The temporary file lies in the same folder, so the rename stays within one file system and a
  // reader finds either the old file or the whole new one.
  writeFileSync(`${file}.new`, text, { mode: 0o600 });
  // `at` is in milliseconds and utimes takes seconds: 1500 becomes 1.5. It comes before the
  // rename, so the file never shows a fresh time under its final name.
  if (at !== undefined) utimesSync(`${file}.new`, at / 1000, at / 1000);
  renameSync(`${file}.new`, file);
  return file;
}

/**
 * With 20 digits, names sort as text in the order of their numbers; unpadded, 10 would come before
 * 9.
 */
export const feedFile = (statePath: string, number: number, folder = partition) =>
  `${statePath}.domain-feed/${folder}/${String(number).padStart(20, '0')}-${sha256(`commit ${number}`)}.json`;

export const historyFile = (statePath: string, task: string) =>
  `${statePath}.history/${partition}/${sha256(task)}.json`;

export const writeCommit = (
  statePath: string,
  number: number,
  record: unknown,
  more: object = {},
  at?: number,
  folder?: string,
) => writeJournal(feedFile(statePath, number, folder), { record, consume_after_capture: true, ...more }, at);

export const writeQueue = (statePath: string, reasons: Record<string, string>) =>
  writeJournal(`${statePath}.batches/${partition}/state.json`, {
    version: 1,
    batches: Object.fromEntries(Object.entries(reasons).map(([id, wait_reason]) => [id, { wait_reason }])),
  });

export function writeNotice(statePath: string, sourceEvent: string, status: string): string {
  // The NUL keeps provider and event apart in the hashed text. The key is both file name and
  // member.
  const key = sha256(`github\0${sourceEvent}`);
  const target = { id: 'group', provider: 'lark', name: 'Team', location: 'Team', kind: 'webhook' };
  const deliveries = [{ target, status, error: '', updated: 1_700_000_000 }];
  return writeJournal(`${statePath}.notices/${partition}/${key}.json`, {
    version: 1,
    key,
    handling: 'deliver',
    deliveries,
  });
}

export const writeEvidence = (statePath: string, kind: 'manifests' | 'receipts', batch: string, content: unknown) =>
  writeJournal(`${statePath}.reply-${kind}/${batch}.json`, content);

/** Where the replies of a batch for the binding's conversation belong. */
export const replyManifest = (
  batch_id: string,
  { device_id, session_id, agent_id, work_context, object }: ArtifactBinding,
): ReplyManifest => ({ version: 1, batch_id, device_id, session_id, agent_id, work_context, object });
