import type { Database } from 'better-sqlite3';
import { advance, domainDB, statement, transaction } from '../storage/index.js';

/** How far a journal source was read. */
export interface Checkpoint {
  id: string;
  fingerprint: string;
  /** "ok", "hidden", "legacy_imported", or "pending:" or "legacy_skipped:" and a code. */
  status: string;
}

export interface CheckpointCounts {
  imported: number;
  skipped: number;
  skip_reasons: Record<string, number>;
  pending: number;
  pending_reasons: Record<string, number>;
}

/** How far the journals of a device were read, kept beside the events that came from them. */
export const checkpoints = {
  checkpoints(statePath: string, device: string): Map<string, Checkpoint> {
    // Through the key this takes twice as long.
    const all = 'SELECT id, fingerprint, status FROM source_progress WHERE +device = ?';
    return domainDB(statePath, 'events', (db) => {
      const found = new Map<string, Checkpoint>();
      for (const row of statement<[string], Checkpoint>(db, all).iterate(device)) found.set(row.id, row);
      return found;
    });
  },

  progress(statePath: string, device: string, source: string): Omit<Checkpoint, 'id'> | undefined {
    const one = 'SELECT fingerprint, status FROM source_progress WHERE device = ? AND id = ?';
    return domainDB(statePath, 'events', (db) => statement(db, one).get(device, source));
  },

  noteCounts,
};

export function storeCheckpoint(
  db: Database,
  device: string,
  source: string,
  fingerprint: string,
  status: string,
): void {
  const upsert = `INSERT INTO source_progress VALUES (?, ?, ?, ?)
    ON CONFLICT (device, id) DO UPDATE SET fingerprint = excluded.fingerprint, status = excluded.status`;
  statement(db, upsert).run(device, source, fingerprint, status);
}

/** Keeps what tells how the first import went. */
function noteCounts(statePath: string, device: string, enabled_at: number, counts: CheckpointCounts): void {
  const { pending_reasons: _waiting, ...totals } = counts;
  domainDB(statePath, 'events', (db) =>
    transaction(db, () => advance(db, device, { ...totals, initialized: true, enabled_at })),
  );
}
