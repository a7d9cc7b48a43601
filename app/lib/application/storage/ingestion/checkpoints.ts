import type { Checkpoint, CheckpointCounts } from '../../../repositories/checkpoints-sqlite.js';

/** The stored checkpoints, held so that a look at the journals needn't read them again. */
export function createCheckpoints() {
  const fingerprints = new Map<string, string>();
  /** Every status other than "ok". */
  const statuses = new Map<string, string>();
  let counts: CheckpointCounts | null = null;

  function setStatus(source: string, status: string): void {
    if (status === (statuses.get(source) ?? 'ok')) return;
    counts = null;
    if (status === 'ok') statuses.delete(source);
    else statuses.set(source, status);
  }

  return {
    /** Whether the source needs no reading in this state. */
    settled(source: string, fingerprint: string): boolean {
      const status = statuses.get(source) ?? 'ok';
      if (status.startsWith('legacy_skipped:')) return true;
      return fingerprints.get(source) === fingerprint && !status.startsWith('pending:');
    },
    has: ({ id, fingerprint, status }: Checkpoint) =>
      fingerprints.get(id) === fingerprint && (statuses.get(id) ?? 'ok') === status,
    note({ id, fingerprint, status }: Checkpoint): void {
      fingerprints.set(id, fingerprint);
      setStatus(id, status);
    },
    forget(source: string): void {
      fingerprints.delete(source);
      setStatus(source, 'ok');
    },
    pending: () => [...statuses].flatMap(([id, status]) => (status.startsWith('pending:') ? [id] : [])),
    count: (): CheckpointCounts => (counts ??= countStatuses(statuses.values())),
  };
}

function countStatuses(statuses: Iterable<string>): CheckpointCounts {
  const counts = { imported: 0, skipped: 0, pending: 0 };
  const reasons = new Map<string, number>();
  for (const status of statuses) {
    if (status === 'legacy_imported') counts.imported++;
    else if (status.startsWith('legacy_skipped:')) counts.skipped++;
    else if (status.startsWith('pending:')) {
      counts.pending++;
      const reason = status.slice('pending:'.length);
      reasons.set(reason, (reasons.get(reason) ?? 0) + 1);
    }
  }
  return { ...counts, pending_reasons: Object.fromEntries(reasons) };
}

export type Checkpoints = ReturnType<typeof createCheckpoints>;
