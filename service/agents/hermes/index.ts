import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { quoted, writeLauncher } from '../launcher.js';
import { readJSON } from '../openclaw/state.js';
import { obligingAgent, type Scenario, type TakenStep } from '../script.js';
import { openTerminal } from '../terminal.js';

interface Options {
  /** The home folder of the agents. What is there already stays. */
  home: string;
  /** The folder with the program. */
  program: string;
  /** The built program that follows a script. */
  follower: string;
  /** The address of the local service, which stands for the platforms. */
  service: string;
}

interface Reference {
  service: string;
  script: Scenario[];
  follower: string[];
  /** "silent" for one that says nothing for a long time. */
  version?: string;
}

export interface Turn {
  message: string;
  /** What plugins added. */
  added: string[];
  steps: TakenStep[];
  /** What a plugin said in place of the model. */
  blocked?: string;
}

type Answer = Turn & { id?: string };

/** A Hermes to develop and test against. */
export async function createHermes({ home, program, follower, service }: Options) {
  const bin = join(home, 'bin');
  const launcher = join(bin, 'hermes');
  const state = join(home, '.hermes');
  const file = join(state, 'reference.json');
  const change = (next: Partial<Reference>) => atomicJSON(file, { ...readJSON<Reference>(file), ...next });
  let gateway: ChildProcess | undefined;

  // Python would leave compiled files beside the sources.
  // Agents are given few folders to search.
  const variables = `HOME=${quoted(home)} PATH="$PATH:/usr/local/bin" PYTHONDONTWRITEBYTECODE=1`;
  await writeLauncher(launcher, `${variables} exec python3 ${quoted(join(program, 'main.py'))} "$@"`);
  const script = readJSON<Reference>(file)?.script ?? obligingAgent;
  await change({ service, script, follower: [process.execPath, follower] });

  function run(args: string[]) {
    const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('TAVIRN_'));
    return spawn(launcher, args, { cwd: home, env: Object.fromEntries(inherited), stdio: ['pipe', 'pipe', 'inherit'] });
  }

  return {
    launcher,
    /** For the search path. */
    bin,
    state,
    change,
    /** A conversation in a terminal of its own. "/compress" and the like change its session. */
    open: () => openTerminal<Answer>(launcher, { cwd: home }),
    /** Everything that was said in a session. */
    async turns(session: string): Promise<Turn[]> {
      return JSON.parse(await text(run(['sessions', 'export', session]).stdout)) as Turn[];
    },
    async startGateway() {
      gateway = run(['gateway', 'run']);
      await once(gateway.stdout!, 'data');
    },
    async stopGateway() {
      gateway?.kill();
      if (gateway) await ended(gateway);
    },
    /** What somebody writes in a messaging app. */
    async write(message: string, session?: string): Promise<Turn & { id: string }> {
      const child = run(['gateway', 'send', ...(session ? ['--resume', session] : [])]);
      child.stdin.end(message);
      return JSON.parse(await text(child.stdout)) as Turn & { id: string };
    },
  };
}

export type Hermes = Awaited<ReturnType<typeof createHermes>>;

async function ended(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const exit = once(child, 'exit');
  child.stdin!.end();
  await exit;
}
