import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import type { SessionRecord } from '../../../contracts/runtimes/installation.js';
import type { WorkContext } from '../../../data-contracts/index.js';
import { sha256 } from '../../../domain/facts.js';
import { unlessMissing } from '../../files.js';
import { readConfig, sessionsFolder } from '../protocol/connection.js';
import { readPrivate } from '../protocol/private-files.js';
import { birthOf } from '../protocol/processes.js';

/** What the runtime has told of a conversation, provided that it still belongs to this installation. */
export async function findConversation(manifest: Manifest, context: WorkContext): Promise<SessionRecord> {
  const { root = '', installationId, configFile = '' } = manifest;
  const own = (['runtime', 'instanceId', 'profile'] as const).every((name) => context[name] === manifest[name]);
  const config = own ? await readConfig(configFile) : undefined;
  if (!installationId || config?.installationId !== installationId) throw new Failure('runtime_instance_unavailable');

  const { conversationRef = '', runtime, host } = context;
  const file = join(sessionsFolder(root, runtime, host), `${sha256(conversationRef)}.json`);
  const record = await unlessMissing(readPrivate<SessionRecord>(file));
  if (!record || record.deleted) throw new Failure('original_session_not_found');
  const same = record.context.conversationRef === conversationRef && record.context.host === host;
  if (!same || record.installationId !== installationId) throw new Failure('runtime_identity_unavailable');
  if (record.closed) throw new Failure('original_session_unavailable');
  return record;
}

/** For a runtime that we start there. A git worktree is gone after its merge, and may come back. */
export async function checkFolder(cwd = ''): Promise<void> {
  const folder = await stat(cwd).catch(() => null);
  if (!folder?.isDirectory()) throw new Failure('conversation_folder_missing');
}

export const isBusy = ({ busy, pid, born }: SessionRecord): boolean =>
  Boolean(busy && pid && born && birthOf(pid) === born);
