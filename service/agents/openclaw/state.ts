import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { systemCode } from '../../../app/lib/contracts/failure.js';
import { atomicJSON } from '../../../app/lib/host/files.js';

/** What the releases differ in, as far as a plugin's installer can tell. */
const releases = {
  '2026.3.7': { reload: false, guardedSet: false, conversationPolicy: false },
  '2026.4.23': { reload: true, guardedSet: true, conversationPolicy: false },
  '2026.4.24': { reload: true, guardedSet: true, conversationPolicy: true },
};

export type Release = keyof typeof releases;

export interface Host {
  version: string;
  /** Has `plugins reload`. */
  reload: boolean;
  /** `config set` can compare before it writes, and an unset section is reported as JSON. */
  guardedSet: boolean;
  /** Plugins need `allowConversationAccess`. */
  conversationPolicy: boolean;
  /** The local service, which stands for the platforms. */
  service: string;
}

export const hostOf = (release: Release, service: string): Host => ({
  version: release,
  ...releases[release],
  service,
});

/** Everything lies in one folder. */
export const files = (state: string) => ({
  host: join(state, 'host.json'),
  configuration: join(state, 'openclaw.json'),
  gateway: join(state, 'gateway.json'),
  script: join(state, 'script.json'),
  faults: join(state, 'faults.json'),
  conversations: join(state, 'conversations'),
  log: join(state, 'gateway.log'),
});

export function readJSON<Value>(file: string): Value | undefined {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Value;
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Reads, changes and writes a file while no other process does. The lock of a killed process doesn't count. */
export async function change<Value>(file: string, edit: (value: Value | undefined) => Value): Promise<Value> {
  const lock = `${file}.lock`;
  for (;;) {
    try {
      await atomicJSON(lock, process.pid, { createOnly: true });
      break;
    } catch (error) {
      if (systemCode(error) !== 'EEXIST') throw error;
      const owner = readJSON<number>(lock);
      if (owner !== undefined && !isAlive(owner)) await rm(lock, { force: true });
      else await pause(20);
    }
  }
  try {
    const value = edit(readJSON<Value>(file));
    await atomicJSON(file, value);
    return value;
  } finally {
    await rm(lock, { force: true });
  }
}

function isAlive(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch {
    return false;
  }
}
