/*
 * Describes Claude Code to the host: where its executables may be, how it is set up, and which
 * road its conversations take.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Candidate, NativeAgent } from '../agent.js';
import { createClaudeCommandLine } from './command-line.js';
import { claudeDesktop } from './desktop.js';
import { createClaudeSetup } from './setup.js';

export const claudeCode: NativeAgent = {
  async candidates({ source, platform, home, terminal }) {
    // The downloaded copies come first, since the first candidate that works counts.
    const copies = source !== 'cli' && platform === 'darwin' ? await desktopCopies(home) : [];
    return [...copies, ...terminal];
  },

  entry: 'cli',
  createSetup: ({ userHome, scripts }) => createClaudeSetup({ userHome, scripts: scripts() }),

  needsNoProgram: 'desktop',
  createRoad: (needs, kind) => (kind === 'desktop' ? claudeDesktop : createClaudeCommandLine(needs)),
};

/** Those that Claude Desktop has downloaded, the newest first. */
async function desktopCopies(home: string): Promise<Candidate[]> {
  const folder = join(home, '.claude', 'remote', 'ccd-cli');
  // A folder that can't be read gives no copies.
  const entries = await readdir(folder).catch(() => []);
  const versions = entries.filter((name) => /^\d+\.\d+\.\d+$/.test(name));
  // Compares numbers as numbers: 1.10.0 comes before 1.9.0, which plain text order would reverse.
  versions.sort((a, b) => b.localeCompare(a, 'en', { numeric: true }));
  return versions.flatMap((version) => [{ file: join(folder, version) }, { file: join(folder, version, 'claude') }]);
}
