import { spawn } from 'node:child_process';
import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { systemCode } from '../contracts/failure.js';
import { environmentFor, isAlive } from './processes.js';

/*
 * A program that outlives whoever starts it. Its folder, named after the one thing that it does, keeps its outcome for
 * the next one who asks.
 */

/** The outcome is there as soon as `code` is. Whoever writes `pid` first is the one that calls. */
const script = `d=$1; shift; set -C; echo $$ 2>/dev/null >"$d/pid" || exit 0; set +C
"$@" <"$d/message" >"$d/out" 2>"$d/err"; echo $? >"$d/code.new"; mv "$d/code.new" "$d/code"`;

interface Run {
  /** The program, and what it is called with. */
  command: readonly string[];
  /** Calls the program in our place. */
  caller?: readonly string[];
  /** Its standard input. */
  message?: string;
  cwd?: string;
  env: NodeJS.ProcessEnv;
}

type Wait = (milliseconds: number) => Promise<void>;

/** Begins it, unless it has begun before. False when it surely doesn't run, and never will. */
export async function startRun(folder: string, run: Run, wait: Wait): Promise<boolean> {
  const { command, caller = [], message = '', cwd, env } = run;
  // One that found no program leaves room for another attempt.
  if (neverRan(read(folder, 'code'))) await forgetRun(folder);
  if (hasTrace(folder)) return true;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, 'message'), message, { mode: 0o600 });
  const child = spawn('/bin/sh', ['-c', script, 'tavirn-run', folder, ...caller, ...command], {
    cwd,
    detached: true,
    stdio: 'ignore',
    env: environmentFor(command[0]!, env),
  });
  // Without a shell no `pid` appears.
  child.on('error', () => {}).unref();
  return hasStarted(folder, wait);
}

/** Gives a run that somebody started five seconds to show itself. After a false it can't begin any more. */
export async function hasStarted(folder: string, wait: Wait): Promise<boolean> {
  // No shell can begin without the folder.
  for (let looks = 0; looks < 500 && existsSync(folder); looks++) {
    if (hasTrace(folder)) return true;
    await wait(10);
  }
  return !(await takePlace(folder));
}

const hasTrace = (folder: string) => read(folder, 'pid') !== '' || hasEnded(folder);

/** A late shell finds `pid` taken, and then no folder. An empty one is what a full disk leaves, or a power cut. */
async function takePlace(folder: string): Promise<boolean> {
  try {
    await writeFile(join(folder, 'pid'), '', { flag: 'wx' });
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return true;
    if (systemCode(error) !== 'EEXIST') throw error;
    if (hasTrace(folder)) return false;
  }
  const abandoned = `${folder}.abandoned`;
  await forgetRun(abandoned);
  await rename(folder, abandoned);
  await forgetRun(abandoned);
  return true;
}

/** Whatever else an agent may have printed, what it says in the end is shorter. */
const longestEnd = 2 ** 20;

/** The end of a file, empty without one. */
function read(folder: string, name: string): string {
  const file = join(folder, name);
  if (!existsSync(file)) return '';
  const descriptor = openSync(file, 'r');
  try {
    const { size } = fstatSync(descriptor);
    const end = Buffer.alloc(Math.min(size, longestEnd));
    const length = readSync(descriptor, end, 0, end.length, size - end.length);
    return end.toString('utf8', 0, length).trim();
  } finally {
    closeSync(descriptor);
  }
}

export const hasEnded = (folder: string): boolean => existsSync(join(folder, 'code'));

/**
 * `code` and `output` once it has ended. Undefined while nothing is seen of it. To ask
 * whether it lives takes some systems a process: `hasEnded` is cheaper.
 */
export function lookAtRun(folder: string) {
  // Read first: it may say its last word between two looks.
  const pid = read(folder, 'pid');
  const alive = pid !== '' && isAlive(pid, basename(folder));
  const code = read(folder, 'code');
  if (code) return { alive: false, code, output: read(folder, 'out') };
  return pid ? { alive } : undefined;
}

/** Its files hold what people wrote. */
export const forgetRun = (folder: string): Promise<void> => rm(folder, { recursive: true, force: true });

/** The shell found no program that it could run. */
export const neverRan = (code: string): boolean => code === '126' || code === '127';
