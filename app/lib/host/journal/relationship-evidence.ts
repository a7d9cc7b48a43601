import type { ObservedEvent, ReplyEvidence } from '../../contracts/artifacts/relationship-projection.js';
import { Failure } from '../../contracts/failure.js';
import { manifestsFolder, readIfThere, receiptsFolder } from './journal-files.js';

const batchId = /^[a-f0-9]{64}$/;
const limit = 4 * 2 ** 20;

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
    if (!batch_id || evidence.has(batch_id) || !batchId.test(batch_id)) continue;
    evidence.set(batch_id, hasFiles(batch_id) ? readBatch(statePath, batch_id) : { manifest: null, receipt: null });
  }
  return evidence;
}

function readBatch(statePath: string, batch: string): ReplyEvidence {
  try {
    const manifest = versioned(`${manifestsFolder(statePath)}/${batch}.json`);
    return { manifest, receipt: versioned(`${receiptsFolder(statePath)}/${batch}.json`) };
  } catch {
    return { error: true };
  }
}

function versioned(file: string): unknown {
  const value = readIfThere(file, limit) as { version?: unknown } | null;
  if (value !== null && value.version !== 1) throw new Failure('reply_evidence_unavailable');
  return value;
}
