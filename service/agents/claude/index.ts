import { existsSync } from 'node:fs';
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
    open: ({ desktop = false } = {}) =>
      openTerminal(launcher, { cwd: home, env: desktop ? { CLAUDE_CODE_ENTRYPOINT: 'claude-desktop' } : {} }),
    transcript: (id: string) => readTranscript(places.projects, id) ?? [],
  };
}

export type Claude = Awaited<ReturnType<typeof createClaude>>;
