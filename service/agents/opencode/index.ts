import { join } from 'node:path';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { quoted, writeLauncher } from '../launcher.js';
import { openTerminal } from '../terminal.js';
import { obligingAgent, type Scenario } from '../script.js';
import type { Answer } from './main.js';

interface Options {
  /** The home folder of the agents. */
  home: string;
  /** The built program. */
  program: string;
  /** The address of the local service, which stands for the platforms. */
  service: string;
}

/** An OpenCode to test against, which is an application for macOS. */
export async function createOpenCode({ home, program, service }: Options) {
  const launcher = join(home, 'Applications/OpenCode.app/Contents/Resources/opencode-cli');
  const state = join(home, '.config/opencode');
  const set = ({ script = obligingAgent, version = '2.4.2' }: { script?: Scenario[]; version?: string } = {}) =>
    atomicJSON(join(state, 'reference.json'), { service, script, version });

  await writeLauncher(launcher, `HOME=${quoted(home)} exec ${quoted(process.execPath)} ${quoted(program)} "$@"`);
  await set();
  return {
    state,
    set,
    /** A window of the application with that project. */
    start: (folder = home) => openTerminal<Answer>(launcher, { cwd: folder }),
  };
}
