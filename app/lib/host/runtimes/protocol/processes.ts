import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

interface Process {
  parent: number;
  command: string;
}

/**
 * The processes above this one, nearest first. What was only started to run us names our configuration among its
 * arguments and is left out, so that the first one is the agent. The system's own, above everybody, doesn't count.
 */
export function agentProcesses(configFile: string): number[] {
  // The folders above have the user's letters, which `ps` may write in its own way.
  const ours = configFile.split('/').slice(-3).join('/');
  const look = process.platform === 'linux' ? readProcess : processList();
  const above: number[] = [];
  let next = process.ppid;
  for (let entry = look(next); entry && next > 1; entry = look(next)) {
    if (above.length || !entry.command.includes(ours)) above.push(next);
    next = entry.parent;
  }
  return above;
}

function readProcess(id: number): Process | undefined {
  try {
    return { parent: Number(statusOf(id)[1]), command: readFileSync(`/proc/${id}/cmdline`, 'utf8') };
  } catch {
    return undefined;
  }
}

/** From its state on: the name before that may hold anything, brackets too. */
const statusOf = (id: number) =>
  readFileSync(`/proc/${id}/stat`, 'utf8')
    .replace(/^.*\) /s, '')
    .split(' ');

function processList(): (id: number) => Process | undefined {
  const output = execFileSync('/bin/ps', ['-A', '-ww', '-o', 'pid=,ppid=,command='], {
    encoding: 'utf8',
    timeout: 2000,
    maxBuffer: 16 * 1024 * 1024,
  });
  const all = new Map<number, Process>();
  for (const line of output.split('\n')) {
    const [, id, parent, command] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? [];
    if (id) all.set(Number(id), { parent: Number(parent), command: command! });
  }
  return (id) => all.get(id);
}

/** When a process began, '' once it has ended. Ids are used again, so only both together name one. */
export function birthOf(id: number): string {
  try {
    if (process.platform !== 'linux') {
      // Agents and desktop may speak different languages, and compare what they read.
      const env = { ...process.env, LC_ALL: 'C' };
      const args = ['-p', String(id), '-o', 'lstart='];
      return execFileSync('/bin/ps', args, { encoding: 'utf8', timeout: 2000, env }).trim();
    }
    const fields = statusOf(id);
    return fields[0] === 'Z' ? '' : fields[19]!;
  } catch {
    return '';
  }
}
