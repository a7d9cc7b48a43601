import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** Whether the process with this id still runs, and is the one whose arguments hold the mark: ids are used again. */
export function isAlive(id: string, mark: string): boolean {
  try {
    return commandLine(id).includes(mark);
  } catch {
    return false;
  }
}

/** Nothing of ours reaches an agent, least of all the account's key. */
export const agentEnvironment = (environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => !name.startsWith('TAVIRN_')));

const commandLine = (id: string) =>
  process.platform === 'linux'
    ? readFileSync(`/proc/${id}/cmdline`, 'utf8')
    : execFileSync('/bin/ps', ['-ww', '-p', id, '-o', 'command='], { encoding: 'utf8', timeout: 5000 });
