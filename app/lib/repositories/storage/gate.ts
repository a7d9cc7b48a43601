import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Database } from 'better-sqlite3';
import { createPace } from '../../host/pace.js';
import type { Domain } from '../../storage-migrations/sqlite/index.js';
import { openCoordination } from './coordination.js';
import { domainFile } from './files.js';
import type { GateContext, GateOptions } from './gate-context.js';
import { finished, openDomainFile, statement } from './sqlite.js';
import { ensure, type OpenStores } from './upgrade/pass.js';

const active = new Map<string, { context: GateContext; open: OpenStores }>();

/** By state path: connections that outlast their entry. */
const kept = new Map<string, OpenStores>();

/**
 * The one way to an account's stores: one caller at a time, across all processes.
 * The stores are checked and brought up to date first. Nested entries run inside the outer one at once.
 */
export function withDomainStorage<Result>(
  statePath: string,
  run: (context: GateContext) => Result,
  options: GateOptions = {},
): Result {
  const key = resolve(statePath);
  const entered = active.get(key);
  if (entered) return finished(run(entered.context));

  const lockFile = domainFile(key, 'coordination-lock');
  const lock = openDomainFile(lockFile);
  try {
    // Into an empty file each transaction would write its first page, and take it back again.
    if (statSync(lockFile).size === 0) lock.pragma('user_version = 1');
    lock.exec('BEGIN IMMEDIATE');
    const { control, namespace_id } = openCoordination(domainFile(key, 'coordination'));
    const open = kept.get(key) ?? new Map();
    try {
      const context = { statePath: key, control, namespace_id };
      ensure(context, options, open);
      active.set(key, { context, open });
      return finished(run(context));
    } finally {
      active.delete(key);
      if (kept.get(key) !== open) for (const db of open.values()) db.close();
      control.close();
    }
  } finally {
    // Closing rolls the lock's empty transaction back.
    lock.close();
  }
}

/** Takes a connection for work inside the gate, until it is left again. */
export function openStore(statePath: string, domain: Domain): Database {
  const open = active.get(statePath)?.open;
  const left = open?.get(domain);
  open?.delete(domain);
  return left ?? openDomainFile(domainFile(statePath, domain));
}

/** The next work in the same entry goes on with the connection. */
export function leaveStore(statePath: string, domain: Domain, db: Database): void {
  const open = active.get(statePath)?.open;
  if (!open || open.has(domain) || db.inTransaction) db.close();
  else open.set(domain, db);
}

/**
 * Lets many entries go on with the same connections: opening them takes a while, and whoever closes the last one
 * has to flush the file. Between the entries they hold no lock.
 */
export function keepStoresOpen(statePath: string): () => Promise<void> {
  const key = resolve(statePath);
  const open: OpenStores = active.get(key)?.open ?? new Map();
  kept.set(key, open);
  return async () => {
    if (kept.get(key) === open) kept.delete(key);
    const pace = createPace();
    for (const db of open.values()) {
      await pace.rest();
      db.close();
    }
  };
}

/** Whether the event's history was cleared on this device: it never comes back. */
export function eventIsHidden(statePath: string, device: string, event: string): boolean {
  const hidden = 'SELECT 1 FROM hidden_events WHERE device = ? AND event_id = ?';
  return withDomainStorage(statePath, ({ control }) => statement(control, hidden).get(device, event) !== undefined);
}
