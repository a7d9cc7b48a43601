import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { Turn } from './conversation.js';

interface Options {
  args?: string[];
  cwd: string;
  /** On top of what we have ourselves. */
  env?: NodeJS.ProcessEnv;
}

/** A conversation with an agent in a terminal of its own: a message a line, and a line for each turn. */
export async function openTerminal<Answer = Turn>(launcher: string, { args = [], cwd, env }: Options) {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('TAVIRN_'));
  const child = spawn(launcher, args, {
    ...{ cwd, stdio: ['pipe', 'pipe', 'inherit'], env: { ...Object.fromEntries(inherited), ...env } },
  });
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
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
    async close(): Promise<void> {
      if (child.exitCode !== null || child.signalCode !== null) return;
      const ended = once(child, 'exit');
      child.stdin.end();
      await ended;
    },
  };
}
