import { join } from 'node:path';
import { digest, readConfig, readPrivate } from '../../../../integrations/local-runtime-origin/binding.js';
import { birthOf } from '../../../../integrations/local-runtime-origin/processes.js';
import { Failure } from '../../../contracts/failure.js';
import type { Frozen, RuntimeManifest } from '../../../contracts/profile.js';
import type { SessionRecord } from '../../../contracts/runtimes/installation.js';
import type { WorkContext } from '../../../data-contracts/index.js';
import { unlessMissing } from '../../files.js';

export type Manifest = Frozen<RuntimeManifest>;

/** Claude Desktop's conversations can't be reached as the others are, and lie apart. */
const folderOf = ({ runtime, host }: WorkContext) =>
  runtime === 'claude-code' && host === 'desktop' ? 'desktop-sessions' : 'sessions';

/** What the runtime has told of a conversation, provided that it still belongs to this installation. */
export async function findConversation(manifest: Manifest, context: WorkContext): Promise<SessionRecord> {
  const { root = '', installationId, configFile = '' } = manifest;
  const own = (['runtime', 'instanceId', 'profile'] as const).every((name) => context[name] === manifest[name]);
  const config = own ? await readConfig(configFile) : undefined;
  if (!installationId || config?.installationId !== installationId) throw new Failure('runtime_instance_unavailable');

  const { conversationRef = '', host } = context;
  const file = join(root, folderOf(context), `${digest(conversationRef)}.json`);
  const record = await unlessMissing(readPrivate<SessionRecord>(file));
  if (!record || record.deleted) throw new Failure('original_session_not_found');
  const same = record.context.conversationRef === conversationRef && record.context.host === host;
  if (!same || record.installationId !== installationId) throw new Failure('runtime_identity_unavailable');
  if (record.closed) throw new Failure('original_session_unavailable');
  return record;
}

export const isBusy = ({ busy, pid, born }: SessionRecord): boolean =>
  Boolean(busy && pid && born && birthOf(pid) === born);

/** A connection may have an executable of its own. */
export const executableOf = ({ binary = '', connections }: Manifest, host: string): string =>
  connections?.[host]?.binary ?? binary;
