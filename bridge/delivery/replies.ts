import type { ArtifactBinding } from '../../app/lib/contracts/artifacts/artifact-bindings.js';
import type { ReplyManifest, ReplyReceipt } from '../../app/lib/contracts/bridge.js';
import { Failure } from '../../app/lib/contracts/failure.js';
import { manifestsFolder, readReplyFile, receiptsFolder } from '../../app/lib/host/events/journal-files.js';
import { atomicJSON } from '../../app/lib/host/files.js';
import type { Batch } from '../store/records.js';
import { replyKey, type Feedback } from './feedback.js';

/** The desktop's record of what an agent answered to a batch. One that can't be read says nothing. */
export function readReceipt(statePath: string, batch: string): ReplyReceipt | null {
  try {
    return readReplyFile(receiptsFolder(statePath), batch) as ReplyReceipt | null;
  } catch (error) {
    if (error instanceof Failure) return null;
    throw error;
  }
}

/** What the agent wrote itself in answer to these batches, as it comes back as feedback. */
export function ownReplies(statePath: string, batches: readonly string[]): Set<string> {
  const operations = batches.flatMap((batch) => Object.values(readReceipt(statePath, batch)?.operations ?? {}));
  return new Set(operations.flatMap(({ kind, native_id }) => (native_id ? replyKey(kind, native_id) : [])));
}

/** From here on the desktop can take the agent's replies. */
export async function writeManifest(
  statePath: string,
  { id, discussion }: Batch,
  { device_id, work_context, session_id, agent_id, object }: ArtifactBinding,
  { page_id, property_id }: Partial<Feedback>,
): Promise<void> {
  const manifest: ReplyManifest = {
    version: 1,
    batch_id: id,
    device_id,
    work_context,
    session_id,
    agent_id,
    object,
    ...(discussion && { discussion_id: discussion }),
    page_id,
    property_id,
  };
  await atomicJSON(`${manifestsFolder(statePath)}/${id}.json`, manifest);
}
