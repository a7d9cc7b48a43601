import { spawn } from 'node:child_process';
import { linesOf } from '../../app/lib/host/lines.js';
import { end, ownEnvironment } from './processes.js';
import type { Turn } from './script.js';

interface Options {
  args?: string[];
  cwd: string;
  /** On top of what we have ourselves. */
  env?: NodeJS.ProcessEnv;
}

/** A conversation with an agent in a terminal of its own: a message a line, and a line for each turn. */
export async function openTerminal<Answer = Turn>(launcher: string, { args = [], cwd, env }: Options) {
  const environment = { ...ownEnvironment(), ...env };
  const child = spawn(launcher, args, { cwd, env: environment, stdio: ['pipe', 'pipe', 'inherit'] });
  const lines = linesOf(child.stdout)[Symbol.asyncIterator]();
  const next = async () => JSON.parse((await lines.next()).value as string);
  const { id } = (await next()) as { id: string };
  return {
    id,
    pid: child.pid!,
    /** The next turn, whoever has caused it. */
    hear: next as () => Promise<Answer>,
    /** Resolves when the agent is done, with what it did. */
    say(message: string): Promise<Answer> {
      child.stdin.write(`${message}\n`);
      return next();
    },
    close: () => end(child, () => child.stdin.end()),
  };
}
