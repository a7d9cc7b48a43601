import { dirname, join } from 'node:path';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { quoted, writeLauncher } from '../launcher.js';
import { openTerminal } from '../terminal.js';
import { readJSON } from '../openclaw/state.js';
import { obligingAgent, type Scenario } from '../script.js';
import type { Turn } from './agents.js';

interface Options {
  /** The home folder of the agents. What is there already stays. */
  home: string;
  /** The built program. */
  program: string;
  /** The address of the local service, which stands for the platforms. */
  service: string;
}

export type Answer = Turn & { id: string };

/** A DeepSeek harness to develop and test against. */
export async function createDsh({ home, program, service }: Options) {
  const terminal = join(home, 'bin', 'dsh');
  const desktop = join(home, 'Applications/DeepSeek Harness.app/Contents/Resources/runtime/cli/bin/dsh');
  const state = join(home, '.dsh');
  const reference = join(state, 'reference.json');
  const setScript = (script: Scenario[]) => atomicJSON(reference, { service, script });

  const place = (launcher: string, variables = '') =>
    writeLauncher(
      launcher,
      `HOME=${quoted(home)} ${variables}exec ${quoted(process.execPath)} ${quoted(program)} "$@"`,
    );
  await place(terminal);
  await setScript(readJSON<{ script: Scenario[] }>(reference)?.script ?? obligingAgent);

  return {
    bin: dirname(terminal),
    state,
    setScript,
    /** As an application on macOS. */
    installDesktop: () => place(desktop, 'DSH_APPLICATION=1 '),
    start: (kind: 'web' | 'desktop', env?: NodeJS.ProcessEnv) =>
      openTerminal<Answer>(kind === 'web' ? terminal : desktop, { args: [kind], cwd: home, env }),
  };
}
