import { readdirSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { systemCode } from '../../contracts/failure.js';
import { isHex } from '../../domain/ids.js';
import { finishClearings } from './clear-history.js';
import type { GateOptions } from './gate-context.js';
import { withDomainStorage } from './gate.js';
import { openForVerification } from './snapshot.js';

/** Brings one account's stores up to date and verifies everything in them. */
export function migrateDomains(statePath: string, options: GateOptions = {}): { namespace_id: string; ready: true } {
  return withDomainStorage(statePath, ({ namespace_id }) => ({ namespace_id, ready: true }), {
    ...options,
    verify: true,
  });
}

/** Hears of each account whose stores can't be used. The others go on. */
type Failed = (statePath: string, error: unknown) => void;

/** The same for every account below a data folder that has stores. */
export function migrateAccountDomains(root: string, failed: Failed, options: GateOptions = {}): void {
  eachAccount(accountStores(root), (statePath) => migrateDomains(statePath, options), failed);
}

/** Brings them up to date, tells that they can be used, and verifies them only then. */
export function openAccountDomains(root: string, failed: Failed, opened: () => void, options: GateOptions = {}): void {
  const verifications = new Map<string, () => void>();
  const open = (statePath: string) => verifications.set(statePath, openForVerification(statePath, options));
  eachAccount(accountStores(root), open, failed);
  opened();
  eachAccount([...verifications.keys()], (statePath) => verifications.get(statePath)!(), failed);
}

export function eachAccount(statePaths: string[], run: (statePath: string) => unknown, failed: Failed): void {
  for (const statePath of statePaths) {
    try {
      run(statePath);
    } catch (error) {
      failed(statePath, error);
    }
  }
}

/**
 * Also for accounts that nobody signs in to any more. Stores that have failed are left alone: entering them would bring
 * them up to date once more, and hold up everything else meanwhile.
 */
export async function finishAccountClearings(root: string, failures: ReadonlyMap<string, unknown>): Promise<void> {
  const usable = accountStores(root).filter((statePath) => !failures.has(statePath));
  await Promise.all(usable.map(finishClearings));
}

export function accountStores(root: string): string[] {
  const spaces = join(root, 'spaces');
  return entries(spaces)
    .filter((entry) => entry.isDirectory() && isHex(entry.name, 64))
    .map(({ name }) => join(spaces, name))
    .filter((account) => lstatSync(join(account, 'data'), { throwIfNoEntry: false })?.isDirectory())
    .map((account) => join(account, 'bridge.json.state'));
}

function entries(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return [];
    throw error;
  }
}
