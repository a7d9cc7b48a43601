import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { readTranscript } from '../conversation.js';
import { quoted, startOf, writeLauncher } from '../launcher.js';
import { prepareReference, type AgentOptions } from '../reference.js';
import { openTerminal } from '../terminal.js';
import { files } from './conversation.js';

/** A Claude Code to develop and test against. */
export async function createClaude({ home, program, service }: AgentOptions) {
  const launcher = join(home, 'bin', 'claude');
  const places = files(home);

  await writeLauncher(launcher, `HOME=${quoted(home)} ${startOf(program)}`);
  const { setScript } = await prepareReference(places.reference, { service });
  // Its user lets it post on the platforms.
  if (!existsSync(places.settings)) await atomicJSON(places.settings, { permissions: { allow: ['Bash'] } });

  return {
    launcher,
    /** For the search path. */
    bin: dirname(launcher),
    files: places,
    setScript,
    /** A conversation in a terminal of its own, or in the desktop application. */
    open: ({ desktop = false } = {}) => openTerminal(launcher, { cwd: home, env: desktop ? desktopVariables() : {} }),
    transcript: (id: string) => readTranscript(places.projects, id) ?? [],
  };
}

/** What the desktop application starts its conversations with. */
const desktopVariables = () => ({
  CLAUDE_CODE_ENTRYPOINT: 'claude-desktop',
  // A short path: the system cuts longer ones.
  CLAUDE_CODE_MESSAGING_SOCKET: join(tmpdir(), `claude-${randomBytes(8).toString('hex')}`),
});

export type Claude = Awaited<ReturnType<typeof createClaude>>;
