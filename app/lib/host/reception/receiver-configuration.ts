/*
 * Writes two JSON files for a receiver, an instance's manifest under its root and the bridge
 * configuration at the path from `file()`. The guard runs before the write starts and goes along
 * as `beforePublish`; if it throws at the start, nothing is written.
 */
import { join } from 'node:path';
import type { BridgeConfiguration } from '../../contracts/bridge.js';
import { atomicJSON } from '../files.js';

interface Dependencies {
  /** `bridge.json` of the current account. */
  file(): string;
  /** What runs the runtime driver. */
  node(): string;
  helper(): string;
}

/**
 * Only `root` is read, but the whole object passed in becomes the manifest.
 */
interface Instance {
  readonly root: string;
}

export function createReceiverConfigurationHost({ file, node, helper }: Dependencies) {
  const manifestPath = ({ root }: Instance) => join(root, 'manifest.json');
  return {
    file,
    node,
    helper,
    manifestPath,
    async persistManifest(instance: Instance, guard: () => void): Promise<void> {
      guard();
      await atomicJSON(manifestPath(instance), instance, { beforePublish: guard });
    },
    /** Gives the path that it wrote. */
    async persist(value: BridgeConfiguration, guard: () => void): Promise<string> {
      guard();
      const path = file();
      await atomicJSON(path, value, { beforePublish: guard });
      return path;
    },
  };
}

export type ReceiverConfigurationHost = ReturnType<typeof createReceiverConfigurationHost>;
