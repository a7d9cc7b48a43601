import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createClaudeSetup } from '../../app/lib/host/runtimes/claude-setup.js';
import type { InstallerOptions, Manifest } from '../../app/lib/host/runtimes/installation.js';
import { installClaude } from './claude.js';
import { listenAsDesktop } from './plugin-desktop.js';
import { placeRuntimePrograms } from './runtime-programs.js';
import { temporaryFolder } from './temporary.js';

/** A Claude Code that is set up for an account, and the desktop's end of its plugin. */
export async function claudeInstallation() {
  const home = temporaryFolder();
  const application = temporaryFolder();
  const [claude] = await Promise.all([installClaude({ home }), placeRuntimePrograms(application)]);
  const data = temporaryFolder();
  const socket = join(data, 'agent.sock');
  const setup = createClaudeSetup({
    ...{ userHome: home, scripts: join(application, 'dist') },
  });
  const options: InstallerOptions = {
    ...{ directory: join(data, 'spaces', 'a'.repeat(64)), service: 'https://service.example', space: 'space', socket },
    ...{ binary: claude.launcher, node: process.execPath, runVersion: () => '2.1.3' },
  };
  mkdirSync(options.directory, { recursive: true });
  let manifest: Manifest | undefined;
  const desktop = await listenAsDesktop(socket, () => manifest);

  return {
    ...{ home, claude, setup, options, ...desktop },
    async install(change: Partial<InstallerOptions> = {}): Promise<Manifest> {
      manifest = await setup.install({ ...options, ...change });
      return manifest;
    },
  };
}
