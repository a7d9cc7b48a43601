import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { delimiter, dirname, isAbsolute } from 'node:path';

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

/**
 * Many agents begin with `#!/usr/bin/env node` and work only with the Node.js that they were installed with. It lies
 * beside them, on a search path that only the user's terminals may have.
 */
export const environmentFor = (program: string, environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  isAbsolute(program) && environment.PATH
    ? { ...environment, PATH: [dirname(program), environment.PATH].join(delimiter) }
    : environment;

const commandLine = (id: string) =>
  process.platform === 'linux'
    ? readFileSync(`/proc/${id}/cmdline`, 'utf8')
    : execFileSync('/bin/ps', ['-ww', '-p', id, '-o', 'command='], { encoding: 'utf8', timeout: 5000 });
