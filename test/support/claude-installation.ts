import { join } from 'node:path';
import { createClaudeSetup } from '../../app/lib/host/runtimes/claude-setup.js';
import type { InstallerOptions, Manifest } from '../../app/lib/host/runtimes/installation.js';
import { installClaude } from './claude.js';
import { listenAsDesktop } from './plugin-desktop.js';
import { placeRuntimePrograms } from './runtime-programs.js';
import { temporaryFolder } from './temporary.js';

/** A Claude Code to set up for an account, and the desktop's end of its plugin. */
export async function claudeInstallation() {
  const home = temporaryFolder();
  const application = temporaryFolder();
  const socket = join(temporaryFolder(), 'agent.sock');
  let manifest: Manifest | undefined;
  const [claude, desktop] = await Promise.all([
    installClaude({ home }),
    listenAsDesktop(socket, () => manifest),
    placeRuntimePrograms(application),
  ]);
  const setup = createClaudeSetup({ userHome: home, scripts: join(application, 'dist') });
  const options: InstallerOptions = {
    ...{ directory: join(temporaryFolder(), 'spaces', 'a'.repeat(64)), socket },
    ...{ service: 'https://service.example', space: 'space' },
    ...{ binary: claude.launcher, node: process.execPath, runVersion: () => '2.1.3' },
  };
  return {
    ...{ home, claude, setup, options, ...desktop },
    async install(change: Partial<InstallerOptions> = {}): Promise<Manifest> {
      manifest = await setup.install({ ...options, ...change });
      return manifest;
    },
  };
}
