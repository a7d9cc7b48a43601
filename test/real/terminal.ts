import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished } from 'vitest';

interface Options {
  cwd: string;
  env: NodeJS.ProcessEnv;
}

/** Terminals in which real agents run, each with somebody who types. */
export function createTerminals({ cwd, env }: Options) {
  const socket = join(env.HOME!, 'terminals');
  const tmux = (...args: string[]) =>
    execFileSync('tmux', ['-u', '-S', socket, ...args], { cwd, env, encoding: 'utf8' });
  onTestFinished(() => {
    try {
      tmux('kill-server');
    } catch {
      // None was opened.
    }
  });

  /** `farewell` makes the program end. */
  return function open(command: string, farewell: string) {
    const name = randomUUID();
    tmux('new-session', '-d', '-s', name, '-x', '150', '-y', '60', `${command}; echo CLOSED; sleep 3600`);
    const screen = () => tmux('capture-pane', '-p', '-J', '-t', name).replace(/\s*\n\s*\n/g, '\n');
    const shows = (words: RegExp) => expect.poll(screen, { timeout: 90_000, interval: 300 }).toMatch(words);
    /** Keys that come too fast count as pasted, and Enter as a part of them. */
    async function press(...keys: string[]) {
      tmux('send-keys', '-t', name, ...keys);
      await pause(1000);
    }
    async function type(line: string) {
      // A message that was interrupted may stand there again.
      tmux('send-keys', '-t', name, 'C-u');
      await press('-l', line);
      await press('Enter');
    }
    return {
      screen,
      shows,
      press,
      type,
      async close() {
        await type(farewell);
        await shows(/CLOSED/);
      },
    };
  };
}

export type Terminal = ReturnType<ReturnType<typeof createTerminals>>;
