import { readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { BridgeConfiguration } from '../app/lib/contracts/bridge.js';
import { Failure } from '../app/lib/contracts/failure.js';
import { historyPartition } from '../app/lib/domain/account/account-scope.js';

/** For whom and with whom this process works. It is read once: the desktop may write the file anew at any time. */
export interface Assignment {
  configuration: BridgeConfiguration;
  /** The account's folder. */
  folder: string;
  /** What all the account's journals begin with. */
  statePath: string;
  /** Names this device's journals. */
  partition: string;
}

export function readAssignment(file: string): Assignment {
  let configuration: Partial<BridgeConfiguration> | null;
  try {
    configuration = JSON.parse(readFileSync(file, 'utf8')) as Partial<BridgeConfiguration> | null;
  } catch (error) {
    throw new Failure('bridge_configuration_unreadable', { cause: error });
  }
  const { url, space_id, device_id } = configuration ?? {};
  if (!url || !URL.canParse(url) || typeof space_id !== 'string' || typeof device_id !== 'string') {
    throw new Failure('bridge_configuration_invalid');
  }
  return {
    configuration: configuration as BridgeConfiguration,
    folder: dirname(file),
    statePath: `${file}.state`,
    partition: historyPartition({ baseURL: url, spaceId: space_id, deviceId: device_id }),
  };
}

/** What OpenClaw's run for a batch leaves. It outlives this process, and goes once the outcome is known. */
export const runFolder = ({ statePath, partition }: Pick<Assignment, 'statePath' | 'partition'>, batch: string) =>
  `${statePath}.runs/${partition}/${batch}`;
