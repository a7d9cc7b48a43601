import { dirname, join } from 'node:path';
import { quoted, startOf, writeLauncher } from '../launcher.js';
import { prepareReference, type AgentOptions } from '../reference.js';
import type { Turn } from '../script.js';
import { openTerminal } from '../terminal.js';

export type Answer = Turn & { id: string };

/** A DeepSeek harness to develop and test against. */
export async function createDsh({ home, program, service }: AgentOptions) {
  const terminal = join(home, 'bin', 'dsh');
  const desktop = join(home, 'Applications/DeepSeek Harness.app/Contents/Resources/runtime/cli/bin/dsh');
  const state = join(home, '.dsh');

  const place = (launcher: string, variables = '') =>
    writeLauncher(launcher, `HOME=${quoted(home)} ${variables}${startOf(program)}`);
  await place(terminal);
  await prepareReference(join(state, 'reference.json'), { service });

  return {
    bin: dirname(terminal),
    state,
    /** As an application on macOS. */
    installDesktop: () => place(desktop, 'DSH_APPLICATION=1 '),
    /** In the browser, or as an application: a conversation in a program of its own. */
    open: (kind: 'web' | 'desktop', env?: NodeJS.ProcessEnv) =>
      openTerminal<Answer>(kind === 'web' ? terminal : desktop, { args: [kind], cwd: home, env }),
  };
}
