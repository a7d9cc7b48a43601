import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';

/** What we have ourselves, except for what is about Tavirn. */
export const ownEnvironment = (): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('TAVIRN_')));

/** Asks a process to end, unless it has, and waits for that. */
export async function end(child: ChildProcess | undefined, ask: () => unknown = () => child!.kill()): Promise<void> {
  if (!child || child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'exit');
  ask();
  await ended;
}
