import { join } from 'node:path';
import { quoted, startOf, writeLauncher } from '../launcher.js';
import { prepareReference, type AgentOptions } from '../reference.js';
import { openTerminal } from '../terminal.js';
import type { Answer } from './main.js';

/** An OpenCode to test against, which is an application for macOS. */
export async function createOpenCode({ home, program, service }: AgentOptions) {
  const launcher = join(home, 'Applications/OpenCode.app/Contents/Resources/opencode-cli');
  const state = join(home, '.config/opencode');

  await writeLauncher(launcher, `HOME=${quoted(home)} ${startOf(program)}`);
  const { setVersion } = await prepareReference(join(state, 'reference.json'), { service, version: '2.4.2' });
  return {
    state,
    setVersion,
    /** A window of the application with that project. */
    open: (folder = home) => openTerminal<Answer>(launcher, { cwd: folder }),
  };
}
