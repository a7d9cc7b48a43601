import type { ObservedEvent, ReplyEvidence } from '../../contracts/artifacts/relationship-projection.js';
import { Failure } from '../../contracts/failure.js';
import { isHex } from '../../domain/ids.js';
import { manifestsFolder, readReplyFile, receiptsFolder } from './journal-files.js';

/**
 * What the delivery batches of these events asked for, and which replies were recorded.
 * Whoever listed the folders says which batches have files: most have none.
 */
export function readRelationshipEvidence(
  statePath: string,
  events: readonly Pick<ObservedEvent, 'targets'>[],
  hasFiles: (batch: string) => boolean = () => true,
): Map<string, ReplyEvidence> {
  const evidence = new Map<string, ReplyEvidence>();
  for (const { batch_id } of events.flatMap(({ targets }) => targets)) {
    if (!batch_id || evidence.has(batch_id) || !isHex(batch_id, 64)) continue;
    evidence.set(batch_id, hasFiles(batch_id) ? readBatch(statePath, batch_id) : { manifest: null, receipt: null });
  }
  return evidence;
}

function readBatch(statePath: string, batch: string): ReplyEvidence {
  try {
    const manifest = versioned(readReplyFile(manifestsFolder(statePath), batch));
    return { manifest, receipt: versioned(readReplyFile(receiptsFolder(statePath), batch)) };
  } catch {
    return { error: true };
  }
}

function versioned(value: unknown): unknown {
  if (value !== null && (value as { version?: unknown }).version !== 1) throw new Failure('reply_evidence_unavailable');
  return value;
}
