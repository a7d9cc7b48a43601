import type { Database } from 'better-sqlite3';
import type { Dispatch, DispatchReceipt } from '../../app/lib/contracts/bridge.js';
import { statement, transaction } from '../../app/lib/repositories/storage/sqlite.js';
import type { TaskResult } from './records.js';

export type Dispatches = ReturnType<typeof createDispatches>;

/** What the service offered and hasn't handed over yet, and what it hasn't heard yet. */
export function createDispatches(db: Database) {
  const sql = (text: string) => statement(db, text);

  return {
    offer(items: readonly Dispatch[]): void {
      const insert = sql('INSERT INTO offer VALUES (?, ?) ON CONFLICT DO NOTHING');
      transaction(db, () => {
        for (const item of items) insert.run(item.id, JSON.stringify(item));
      });
    },
    offers: (): Dispatch[] =>
      (sql('SELECT payload FROM offer ORDER BY rowid').pluck().all() as string[]).map(
        (text) => JSON.parse(text) as Dispatch,
      ),
    withdraw(ids: readonly string[]): void {
      sql('DELETE FROM offer WHERE id IN (SELECT value FROM json_each(?))').run(JSON.stringify(ids));
    },

    dueReceipts(most: number): DispatchReceipt[] {
      const due = 'SELECT id, result FROM task WHERE receipt_due ORDER BY observed_at LIMIT ?';
      const rows = sql(due).all(most) as { id: string; result: string }[];
      return rows.map(({ id, result }) => {
        const { action, error, updated } = JSON.parse(result) as TaskResult;
        return { id, action: action as DispatchReceipt['action'], error, updated };
      });
    },
    /** What was settled anew since is still due. */
    reported(receipts: readonly DispatchReceipt[]): void {
      const settle = sql(`UPDATE task SET receipt_due = 0 WHERE id = ? AND action = ?`);
      transaction(db, () => {
        for (const { id, action } of receipts) settle.run(id, action);
      });
    },
  };
}
