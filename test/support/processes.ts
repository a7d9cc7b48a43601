import { readdirSync, readFileSync } from 'node:fs';

/** The living processes that a process started, and those that they started, on Linux. */
export function descendants(of: number): { id: number; command: string }[] {
  const parents = new Map<number, number>();
  for (const name of readdirSync('/proc').filter((entry) => /^\d+$/.test(entry))) {
    const [state, parent] = read(`/proc/${name}/stat`)
      .replace(/^.*\) /s, '')
      .split(' ');
    if (parent && state !== 'Z') parents.set(Number(name), Number(parent));
  }
  const found: number[] = [of];
  for (const id of found) for (const [child, parent] of parents) if (parent === id) found.push(child);
  return found.slice(1).map((id) => ({ id, command: read(`/proc/${id}/cmdline`).replaceAll('\0', ' ').trim() }));
}

/** The living processes that have this in their environment, such as "NAME=value", whoever started them. */
export function startedWith(setting: string): { id: number; command: string }[] {
  return (
    readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name) && read(`/proc/${name}/environ`).split('\0').includes(setting))
      .map((name) => ({ id: Number(name), command: read(`/proc/${name}/cmdline`).replaceAll('\0', ' ').trim() }))
      // One that is just ending has lost its command line already.
      .filter(({ id, command }) => command !== '' && isRunning(id))
  );
}

/** False also for one that has ended and that nobody has collected. */
export const isRunning = (id: number) => /\) [^Z]/.test(read(`/proc/${id}/stat`));

/** Kills them and whatever they started. Resolves when none is left that could still write a file. */
export async function endNow(processes: { id: number }[]): Promise<void> {
  const all = processes.flatMap(({ id }) => [id, ...descendants(id).map((child) => child.id)]);
  for (const id of all) {
    try {
      process.kill(id, 'SIGKILL');
    } catch {
      // It has ended by itself.
    }
  }
  while (all.some(isRunning)) await new Promise((next) => setTimeout(next, 20));
}

/** It may end while we look. */
function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}
