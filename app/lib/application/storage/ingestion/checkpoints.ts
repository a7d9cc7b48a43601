import type { Checkpoint, CheckpointCounts } from '../../../repositories/events/checkpoints-sqlite.js';

/**
 * How many sources were imported or passed over, and which still wait. The checkpoints themselves stay in the store.
 * `from`: the counts so far, when none waits.
 */
export function createCheckpointCounts(from: Partial<CheckpointCounts> = {}) {
  const waiting = new Map<string, Checkpoint>();
  const skip_reasons = { ...from.skip_reasons };
  let imported = from.imported ?? 0;

  function count(status: string | undefined, by: 1 | -1): void {
    if (status === 'legacy_imported') imported += by;
    else if (status?.startsWith('legacy_skipped:')) add(skip_reasons, status, by);
  }

  return {
    /** A source that waited and is gone. */
    forget: (source: string) => void waiting.delete(source),
    /** Notes what became of a source; undefined stands for no checkpoint. */
    move(source: string, before: Checkpoint | undefined, now: Checkpoint | undefined): void {
      count(before?.status, -1);
      count(now?.status, 1);
      if (isWaiting(now)) waiting.set(source, now);
      else waiting.delete(source);
    },
    waiting: (): Iterable<Checkpoint> => waiting.values(),
    totals(): CheckpointCounts {
      const pending_reasons: Record<string, number> = {};
      for (const { status } of waiting.values()) add(pending_reasons, status, 1);
      const skipped = Object.values(skip_reasons).reduce((sum, count) => sum + count, 0);
      return { imported, skipped, skip_reasons: { ...skip_reasons }, pending: waiting.size, pending_reasons };
    },
  };
}

/** Counts by what stands after the colon. */
function add(reasons: Record<string, number>, status: string, by: 1 | -1): void {
  const reason = status.slice(status.indexOf(':') + 1);
  reasons[reason] = (reasons[reason] ?? 0) + by;
  if (reasons[reason] === 0) delete reasons[reason];
}

export type CheckpointCounter = ReturnType<typeof createCheckpointCounts>;

const isWaiting = (checkpoint: Checkpoint | undefined): checkpoint is Checkpoint =>
  checkpoint?.status.startsWith('pending:') ?? false;

/** Whether a source needs no reading in this state. */
export function isSettled(checkpoint: Checkpoint | undefined, fingerprint: string): boolean {
  if (!checkpoint) return false;
  if (checkpoint.status.startsWith('legacy_skipped:')) return true;
  return checkpoint.fingerprint === fingerprint && !isWaiting(checkpoint);
}
