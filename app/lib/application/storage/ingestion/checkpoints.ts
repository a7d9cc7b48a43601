import type { Checkpoint, CheckpointCounts } from '../../../repositories/events/checkpoints-sqlite.js';

/** How many sources were imported or passed over, and which still wait. The checkpoints themselves stay in the store. */
export function createCheckpointCounts() {
  const waiting = new Map<string, Checkpoint>();
  let imported = 0;
  let skipped = 0;

  function count(status: string | undefined, by: 1 | -1): void {
    if (status === 'legacy_imported') imported += by;
    else if (status?.startsWith('legacy_skipped:')) skipped += by;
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
      const reasons = new Map<string, number>();
      for (const { status } of waiting.values()) {
        const reason = status.slice('pending:'.length);
        reasons.set(reason, (reasons.get(reason) ?? 0) + 1);
      }
      return { imported, skipped, pending: waiting.size, pending_reasons: Object.fromEntries(reasons) };
    },
  };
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
