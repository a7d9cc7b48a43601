import type { Database } from 'better-sqlite3';
import { advance, domainDB, meta, statement, transaction } from '../storage/index.js';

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

  summarize,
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

/** Counts the checkpoints, and keeps the counts that tell how the first import went. */
function summarize(statePath: string, device: string, enabledAt: number): CheckpointCounts {
  return domainDB(statePath, 'events', (db) => {
    const byStatus = 'SELECT status, count(*) AS count FROM source_progress WHERE +device = ? GROUP BY status';
    const counts = statement<[string], { status: string; count: number }>(db, byStatus).all(device);
    const imported = counts.find(({ status }) => status === 'legacy_imported')?.count ?? 0;
    const reasons = (prefix: string) => {
      const found = counts.filter(({ status }) => status.startsWith(prefix));
      return {
        total: found.reduce((sum, { count }) => sum + count, 0),
        reasons: Object.fromEntries(found.map(({ status, count }) => [status.slice(prefix.length), count])),
      };
    };
    const skipped = reasons('legacy_skipped:');
    const pending = reasons('pending:');
    const totals = { imported, skipped: skipped.total, pending: pending.total };
    const known = meta(db, device);
    const same = (['imported', 'skipped', 'pending'] as const).every((name) => known[name] === totals[name]);
    if (!known.initialized || !same) {
      transaction(db, () =>
        advance(db, device, {
          ...totals,
          initialized: true,
          skip_reasons: skipped.reasons,
          enabled_at: enabledAt,
        }),
      );
    }
    return { ...totals, pending_reasons: pending.reasons };
  });
}
