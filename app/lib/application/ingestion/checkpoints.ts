import type { Checkpoint } from '../../repositories/checkpoints-sqlite.js';

/** The stored checkpoints, held so that a look at the journals needn't read them again. */
export function createCheckpoints() {
  const fingerprints = new Map<string, string>();
  /** Every status other than "ok". */
  const statuses = new Map<string, string>();
  let counted = false;

  const isCounted = (status = 'ok') => status !== 'ok' && status !== 'hidden';

  function forget(source: string): void {
    fingerprints.delete(source);
    if (isCounted(statuses.get(source))) counted = false;
    statuses.delete(source);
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
      const before = statuses.get(id);
      if (before !== status && (isCounted(before) || isCounted(status))) counted = false;
      fingerprints.set(id, fingerprint);
      if (status === 'ok') statuses.delete(id);
      else statuses.set(id, status);
    },
    forget,
    pending: () => [...statuses].flatMap(([id, status]) => (status.startsWith('pending:') ? [id] : [])),
    /** Whether the stored counts may have changed since they were last taken. */
    get counted() {
      return counted;
    },
    setCounted: () => void (counted = true),
  };
}

export type Checkpoints = ReturnType<typeof createCheckpoints>;
