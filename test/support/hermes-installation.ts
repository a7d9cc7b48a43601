/*
 * Prepares a Hermes in temporary folders, the set-up that connects it to an account, and a socket
 * on which the test plays the desktop. Nothing is installed until the test calls `install`, which
 * keeps the manifest that the set-up gives. The desktop's end reads the same variable through a
 * callback, so it can follow a later installation.
 */
import { join } from 'node:path';
import { createHermesSetup } from '../../app/lib/host/runtimes/hermes-setup.js';
import type { InstallerOptions, Manifest } from '../../app/lib/host/runtimes/installation.js';
import { createAgentCommands } from '../../app/lib/host/runtimes/runtime-host.js';
import { installHermes } from './hermes.js';
import { listenAsDesktop } from './plugin-desktop.js';
import { temporaryFolder } from './temporary.js';

/** The plugin as it lies among the sources. */
export const hermesPlugin = join(import.meta.dirname, '../../app/integrations/hermes-origin');

/** A Hermes that can be set up for an account, and the desktop's end of its plugin. */
export async function hermesInstallation() {
  const hermes = await installHermes();
  const data = temporaryFolder();
  const socket = join(data, 'agent.sock');
  const setup = createHermesSetup({
    run: createAgentCommands(() => process.env, 'HERMES_HOME'),
    shipped: () => hermesPlugin,
  });
  const options: InstallerOptions = {
    ...{ directory: join(data, 'spaces', 'a'.repeat(64)), managedSpaces: join(data, 'spaces') },
    ...{ service: 'https://service.example', space: 'space', socket },
    ...{ binary: hermes.launcher, node: process.execPath, home: hermes.state, runVersion: () => '1.4.2' },
  };
  // Undefined until the first `install` has resolved, though the desktop listens already.
  let manifest: Manifest | undefined;
  const desktop = await listenAsDesktop(socket, () => manifest);
  return {
    ...{ hermes, data, home: hermes.state, ...desktop },
    async install(change: Partial<InstallerOptions> = {}): Promise<Manifest> {
      // `change` is spread last, so a test overrides single options and the next call starts from
      // the defaults again.
      manifest = await setup({ ...options, ...change });
      return manifest;
    },
  };
}
