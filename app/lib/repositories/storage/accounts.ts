import { readdirSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { systemCode } from '../../contracts/failure.js';
import { isHex } from '../../domain/ids.js';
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

/** The same for every account below a data folder that has stores. The first failure ends it. */
export function migrateAccountDomains(root: string, options: GateOptions = {}): void {
  for (const statePath of accountStores(root)) migrateDomains(statePath, options);
}

/** Brings them up to date, tells that they can be used, and verifies them only then. */
export function openAccountDomains(root: string, opened: () => void, options: GateOptions = {}): void {
  const verifications = accountStores(root).map((statePath) => openForVerification(statePath, options));
  opened();
  for (const verify of verifications) verify();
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
